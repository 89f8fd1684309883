type Props<Tab> = {
  label: string;
  tabs: readonly { tab: Tab; label: string }[];
  current: Tab;
  disabled?: boolean;
  onChange: (tab: Tab) => void;
};

/** The tabs of a dialog, for its `tools`. The open one gets the focus first. */
export function SectionTabs<Tab extends string>({ label, tabs, current, disabled, onChange }: Props<Tab>) {
  return (
    <nav className="section-tabs" aria-label={label}>
      {tabs.map(({ tab, label: name }) => (
        <button
          key={tab}
          type="button"
          aria-current={tab === current || undefined}
          data-focus-first={tab === current || undefined}
          disabled={disabled}
          onClick={() => onChange(tab)}
        >
          {name}
        </button>
      ))}
    </nav>
  );
}
