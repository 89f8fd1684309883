import { type ReactNode, useId } from 'react';

/** One part of the settings, in a `<div className="sections">`: its name on the left, what it holds on the right. */
export function Setting({ name, children }: { name: string; children: ReactNode }) {
  const id = useId();
  return (
    <section className="setting" aria-labelledby={id}>
      <h3 id={id}>{name}</h3>
      <div>{children}</div>
    </section>
  );
}
