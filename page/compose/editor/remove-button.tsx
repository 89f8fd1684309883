import type { ComponentProps } from 'react';
import { IconButton } from '../../kit/icon-button.tsx';

/** Takes a part of the letter away. Tab passes it by: whoever goes on writing would press it with the first space. */
export const RemoveButton = ({ className = '', ...rest }: ComponentProps<typeof IconButton>) => (
  <IconButton {...rest} className={`small ${className}`} tabIndex={-1} />
);
