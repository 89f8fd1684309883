import type { ComponentProps } from 'react';
import { IconButton } from '../../kit/icon-button.tsx';

/**
 * Takes a part of the letter away. Tab passes it by: whoever goes on writing would press it with the first space. The second
 * click of a double click would take away the next part, which is under the pointer by then.
 */
export const RemoveButton = ({ className = '', onClick, ...rest }: ComponentProps<typeof IconButton>) => (
  <IconButton
    {...rest}
    className={`small ${className}`}
    tabIndex={-1}
    onClick={(event) => event.detail < 2 && onClick?.(event)}
  />
);
