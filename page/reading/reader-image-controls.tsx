/*
 * Draws the controls for a letter's external pictures: a switch for the open letter and a menu
 * with lasting rules for its sender or domain. The choices themselves are not stored here. The
 * switch shows its props and reports through onToggle, while the menu calls onRule and keeps only
 * whether it is open, busy or failed. A label in the menu therefore changes once new preferences
 * arrive as props.
 */
import { ChevronDown, Globe, Image, ShieldCheck, UserRoundCheck } from 'lucide-react';
import { useState } from 'react';
import type { ExternalImagePreferences } from '../../shared/mail/external-images.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ContextMenu, type ContextMenuAnchor, menuBelow } from '../kit/overlays/context-menu.tsx';
import { useSingleAction } from '../kit/state/single-action.ts';

type Props = {
  /**
   * If false, the switch is off and disabled, whatever enabled says.
   */
  hasImages: boolean;
  enabled: boolean;
  /**
   * Undefined leaves out the rule menu, as there is no address or domain to make a rule for.
   */
  sender: { address: string; domain: string } | undefined;
  preferences: ExternalImagePreferences | undefined;
  onToggle: () => void;
  /** Rejects with an error whose message is shown. */
  onRule: (kind: 'sender' | 'domain') => Promise<void>;
};

/** Controls whether this letter's pictures are loaded, and whether those of its sender or domain always are. */
export function ReaderImageControls(props: Props) {
  const { hasImages, enabled, sender, preferences, onToggle, onRule } = props;
  return (
    <div className="letter-note">
      <label
        title={
          hasImages ? 'Изменить загрузку только для открытого письма' : 'В письме нет внешних изображений'
        }
      >
        <Image />
        Внешние изображения
        <input
          type="checkbox"
          role="switch"
          className="switch small"
          aria-label="Внешние изображения в этом письме"
          aria-checked={hasImages && enabled}
          checked={hasImages && enabled}
          disabled={!hasImages}
          onChange={onToggle}
        />
      </label>
      <span>
        <ShieldCheck />
        Скрипты заблокированы
      </span>
      {sender && <RuleMenu sender={sender} preferences={preferences} onRule={onRule} />}
    </div>
  );
}

type RuleMenuProps = {
  sender: { address: string; domain: string };
  /**
   * While undefined, both entries carry the label for granting permission.
   */
  preferences: ExternalImagePreferences | undefined;
  onRule: (kind: 'sender' | 'domain') => Promise<void>;
};

function RuleMenu({ sender, preferences, onRule }: RuleMenuProps) {
  // The anchor doubles as the open state: undefined means that the menu is closed.
  const [menu, setMenu] = useState<ContextMenuAnchor>();
  // Both rules share one action, so the button is disabled while either is being saved, and a
  // failure of either appears below it.
  const { busy, failure, run } = useSingleAction();
  // The two lists are checked separately. If the domain is listed but the address is not, the
  // first entry still offers to allow the sender while the second offers to remove the domain.
  const isTrusted = {
    sender: preferences?.senders.includes(sender.address),
    domain: preferences?.domains.includes(sender.domain),
  };

  return (
    <>
      <button
        type="button"
        className="button plain"
        aria-label="Правила загрузки изображений"
        aria-haspopup="menu"
        aria-expanded={menu !== undefined}
        title={sender.address}
        disabled={busy}
        onClick={(event) => setMenu(menu ? undefined : menuBelow(event.currentTarget))}
      >
        Правила загрузки
        <ChevronDown />
      </button>
      {menu && (
        <ContextMenu
          {...menu}
          toggleOnOpener
          label="Правила загрузки изображений"
          actions={[
            {
              label: isTrusted.sender ? 'Убрать разрешение для отправителя' : 'Разрешать для отправителя',
              detail: sender.address,
              icon: UserRoundCheck,
              // Only the kind is handed on, not whether the label spoke of adding or removing, so
              // onRule has to work out the direction itself.
              run: () => run(() => onRule('sender')),
            },
            {
              label: isTrusted.domain ? 'Убрать разрешение для домена' : 'Разрешать для домена',
              detail: sender.domain,
              icon: Globe,
              run: () => run(() => onRule('domain')),
            },
          ]}
          onDismiss={() => setMenu(undefined)}
        />
      )}
      {failure && <InlineError>{failure}</InlineError>}
    </>
  );
}
