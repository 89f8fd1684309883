import { ShieldCheck } from 'lucide-react';
import type { ExternalImagePreferences } from '../../shared/mail/external-images.ts';

export type ReaderImageControlsProps = {
  hasImages: boolean;
  enabled: boolean;
  sender: { address: string; domain: string } | undefined;
  preferences: ExternalImagePreferences | undefined;
  onToggle: () => void;
  /** Absent when the rules can't be changed. Fails with the text to show. */
  onRule: ((kind: 'sender' | 'domain') => Promise<void>) | undefined;
};

export function ReaderImageControls({ hasImages, enabled, onToggle }: ReaderImageControlsProps) {
  return (
    <div className="letter-note">
      <label>
        <input type="checkbox" checked={enabled} disabled={!hasImages} onChange={onToggle} /> Внешние
        изображения
      </label>
      <ShieldCheck />
      Скрипты заблокированы
    </div>
  );
}
