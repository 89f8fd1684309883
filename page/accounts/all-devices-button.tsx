type Props = { disabled: boolean; onClick: (() => void) | undefined };

/** Switches from the settings of this computer to those of all devices. */
export function AllDevicesButton({ disabled, onClick }: Props) {
  return (
    onClick && (
      <button type="button" className="link-button" disabled={disabled} onClick={onClick}>
        Подключить на всех устройствах
      </button>
    )
  );
}
