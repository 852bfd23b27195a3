/** Which addresses a link may open. Everything else is shown as text. */

/** Another site, over a safe connection. */
export const safeExternalHref = (href: string | null | undefined): string | undefined =>
  href && /^https:\/\//i.test(href) ? href : undefined

const here = 'https://page.invalid'

/** A place in this application, or a safe address outside. "//host" looks like the first and leads elsewhere. */
export function safeInternalHref(href: string | null | undefined): string | undefined {
  if (!href || safeExternalHref(href)) return href || undefined
  if (!/^[/#]/.test(href) || !URL.canParse(href, here)) return undefined
  return new URL(href, here).origin === here ? href : undefined
}

type Click = Pick<MouseEvent, 'button' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>

/** Any other click means: open it somewhere else. */
export const isPlainLeftClick = ({ button, metaKey, ctrlKey, shiftKey, altKey }: Click) =>
  button === 0 && !metaKey && !ctrlKey && !shiftKey && !altKey
