import { type ReactNode, useId } from 'react';

/** One part of the settings inside `<div className="sections">`: the name on the left, the controls on the right. */
export function Setting({ name, children }: { name: string; children: ReactNode }) {
  const id = useId();
  return (
    <section className="setting" aria-labelledby={id}>
      <h3 id={id}>{name}</h3>
      <div>{children}</div>
    </section>
  );
}

type IntroProps = { title: string; children: ReactNode; actions?: ReactNode };

/** The introduction of a section, with its main button at the right. */
export function SectionIntro({ title, children, actions }: IntroProps) {
  return (
    <div className="section-intro">
      <div>
        <h3>{title}</h3>
        <p className="note">{children}</p>
      </div>
      {actions && <div className="buttons">{actions}</div>}
    </div>
  );
}
