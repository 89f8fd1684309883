import type { ComponentProps } from 'react';
import { IconButton } from '../../kit/controls/icon-button.tsx';

/**
 * Removes a part of the letter. Tab skips it, because otherwise the next space typed would press it. The second click
 * of a double click is ignored: the next part is under the pointer by then.
 */
export const RemoveButton = ({ className = '', onClick, ...rest }: ComponentProps<typeof IconButton>) => (
  <IconButton
    {...rest}
    className={`small ${className}`}
    tabIndex={-1}
    onClick={(event) => event.detail < 2 && onClick?.(event)}
  />
);
