/**
 * For the presses in a frame: a link that leads elsewhere would lead the frame nowhere, and end what runs in it. Whoever has
 * made the link can still do with a press what they like.
 */
export function stayHere(event: Event): void {
  const link = event.target instanceof Element && event.target.closest('a, area')
  const href = link && (link.getAttribute('href') ?? link.getAttribute('xlink:href'))
  if (typeof href === 'string' && !href.trim().startsWith('#')) event.preventDefault()
}
