import { Bookmark } from 'lucide-react';
import { IconButton } from '../kit/icon-button.tsx';

export type SaveSearchControlProps = {
  suggestedName: string;
  /** Fails with the text to show. */
  onSave: (name: string) => Promise<void>;
  disabled: boolean;
};

export function SaveSearchControl({ suggestedName, onSave, disabled }: SaveSearchControlProps) {
  return (
    <IconButton
      label="Сохранить поиск"
      className="small"
      disabled={disabled}
      onClick={() => void onSave(suggestedName)}
    >
      <Bookmark />
    </IconButton>
  );
}
