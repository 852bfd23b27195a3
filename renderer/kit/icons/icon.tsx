import type { LucideIcon, LucideIconData } from 'lucide-react'
import { type ComponentType, createElement, type ReactElement, type ReactNode, type SVGProps } from 'react'

export interface IconProps extends SVGProps<SVGSVGElement> {
  /** In px. The line stays equally thick at every size. */
  size?: number
}

export type Icon = ComponentType<IconProps>

interface GlyphComponent {
  render(props: object, ref: null): ReactElement<{ icon: LucideIconData }>
}

/**
 * The lines of a glyph, made once. Its own component computes them anew for each element on the screen, which takes as
 * long as everything else about a button.
 */
function linesOf(glyph: LucideIcon): ReactNode {
  const { icon } = (glyph as unknown as GlyphComponent).render({}, null).props
  return icon.node.map(([tag, attributes]) => createElement(tag, attributes))
}

function draw(lines: ReactNode, onward: boolean, { size = 16, className, style, ...rest }: IconProps) {
  const name = rest['aria-label']
  return (
    // biome-ignore lint/a11y/noSvgWithoutTitle: hidden from screen readers unless it has a name
    <svg
      viewBox="0 0 24 24"
      role={name ? 'img' : undefined}
      aria-hidden={name ? undefined : true}
      data-onward={onward ? '' : undefined}
      {...rest}
      className={className ? `icon ${className}` : 'icon'}
      style={size === 16 ? style : { width: size, height: size, strokeWidth: (1.7 * 16) / size, ...style }}
    >
      {lines}
    </svg>
  )
}

/**
 * An icon from a glyph of the set. It says nothing to a screen reader unless it has a name of its own.
 * `onward`: points where reading goes, and so turns round with the text.
 */
export function icon(glyph: LucideIcon, { onward = false } = {}): Icon {
  let lines: ReactNode
  return (props) => draw((lines ??= linesOf(glyph)), onward, props)
}
