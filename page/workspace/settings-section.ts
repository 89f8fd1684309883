export type OwnWork = { cancel: (() => void) | undefined };

/** What each section of the settings is given. */
export type SettingsSectionProps = {
  /** Whether an action is running. Only one runs at a time. */
  busy: boolean;
  run: (action: () => Promise<void>) => Promise<void>;
  clearFailure: () => void;
  onClose: () => void;
  /** Reports work that the section runs by itself, and how closing the settings can cancel it. */
  onOwnWork: (work: OwnWork | undefined) => void;
};
