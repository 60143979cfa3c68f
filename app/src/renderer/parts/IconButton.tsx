import type { ComponentProps } from 'react'
import { Icon, type IconName } from './icons.tsx'

/** A button that shows only a glyph: its label is a tooltip, and what screen readers say. */
export const IconButton = ({
  icon,
  label,
  className = '',
  ...button
}: { icon: IconName; label: string } & ComponentProps<'button'>) => (
  <button className={`tq-btn tq-btn--icon ${className}`} title={label} aria-label={label} {...button}>
    <Icon name={icon} />
  </button>
)
