export type GroupingMode = 'list' | 'sender' | 'folder';
