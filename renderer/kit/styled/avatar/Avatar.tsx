import { Children, type CSSProperties, isValidElement, type ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { getLocale } from '#renderer/foundation/texts/texts.ts'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import styles from './avatar.module.css'
import { avatar } from './definition.ts'

export const {
  Root: AvatarRoot,
  Image: AvatarImage,
  Fallback: AvatarFallback,
} = createParts(avatar, { root: 'span', image: 'img', fallback: 'span' })

/** White letters are read on each of them. */
export const AVATAR_HUES = ['#1c687d', '#4057a7', '#1c558d', '#383f8c', '#294595', '#5b21b6'] as const

/** The same text has the same colour in every window. */
export function avatarHue(text: string): string {
  let hash = 0
  for (const character of text) hash = (Math.imul(hash, 31) + character.codePointAt(0)!) >>> 0
  return AVATAR_HUES[hash % AVATAR_HUES.length]!
}

export const avatarInitial = (name: string) => ([...name.trim()][0] ?? '').toLocaleUpperCase(getLocale())

export interface AvatarProps {
  name: string
  /** Tells people of one name apart by their colour. */
  id?: string
  src?: string
  /** In px. */
  size?: number
  /** Not a person: the creature stands on a quiet ground. */
  vuzez?: boolean
  /** In place of the picture and the initial. */
  children?: ReactNode
  className?: string
  /** The name stands beside it. */
  decorative?: boolean
}

export function Avatar({
  name,
  id,
  src,
  size = 28,
  vuzez = false,
  children,
  className,
  decorative = false,
}: AvatarProps): ReactNode {
  const hasChildren = children !== undefined && children !== null
  const hue = vuzez || (hasChildren && typeof children !== 'string') ? undefined : avatarHue(id ?? name)
  return (
    <AvatarRoot
      role={decorative ? undefined : 'img'}
      aria-label={decorative ? undefined : name}
      aria-hidden={decorative || undefined}
      data-vuzez={vuzez ? '' : undefined}
      data-hue={hue}
      className={joinClasses(styles.avatar, className)}
      style={{ '--avatar-size': `${size}px`, '--avatar-fill': hue } as CSSProperties}
    >
      {hasChildren ? (
        <Letters decorative={decorative} className={styles.content}>
          {children}
        </Letters>
      ) : (
        <>
          {src === undefined ? null : <AvatarImage src={src} alt="" draggable={false} className={styles.image} />}
          <Initial decorative={decorative} text={avatarInitial(name)} />
        </>
      )}
    </AvatarRoot>
  )
}

interface LettersProps {
  decorative: boolean
  className: string | undefined
  children: ReactNode
}

/** Letters that are only drawn can be neither read out nor copied along with the name beside them. */
const Letters = ({ decorative, className, children }: LettersProps) =>
  decorative && typeof children === 'string' ? (
    <span aria-hidden className={className} data-initials={children} />
  ) : (
    <span aria-hidden className={className}>
      {children}
    </span>
  )

const Initial = ({ decorative, text }: { decorative: boolean; text: string }) =>
  decorative ? (
    <AvatarFallback aria-hidden className={styles.content} data-initials={text} />
  ) : (
    <AvatarFallback aria-hidden className={styles.content}>
      {text}
    </AvatarFallback>
  )

export interface AvatarStackProps {
  label: string
  children?: ReactNode
  className?: string
}

const isVuzez = (child: ReactNode) => isValidElement<{ vuzez?: boolean }>(child) && child.props.vuzez === true

/** People first, then those who work for them. */
export function AvatarStack({ label, children, className }: AvatarStackProps): ReactNode {
  const all = Children.toArray(children)
  return (
    // biome-ignore lint/a11y/useSemanticElements: no group of form fields
    <span role="group" aria-label={label} className={joinClasses(styles.stack, className)}>
      {[...all.filter((child) => !isVuzez(child)), ...all.filter(isVuzez)]}
    </span>
  )
}
