/**
 * The page in a frame that becomes the app of a tool server. It has no origin and no network. Once it has its document, the
 * app talks with the window around it, and this page adds nothing to that.
 */
import { mountMcpAppDocument } from './mount.ts'

export function startMcpAppHost(): void {
  if (parent === window) return
  addEventListener('message', mount)
  addEventListener('click', stayHere)
  parent.postMessage({ type: 'ridavuz:mcp-app-host-ready' }, '*')
}

function mount({ source, data }: MessageEvent) {
  const isMount = source === parent && data?.type === 'ridavuz:mcp-app-mount' && typeof data.html === 'string'
  if (!isMount) return
  removeEventListener('message', mount)
  mountMcpAppDocument(data.html)
}

/** A link that the app doesn't open itself would lead the frame nowhere, and end the app. */
function stayHere(event: MouseEvent) {
  const link = event.target instanceof Element && event.target.closest('a[href], area[href]')
  if (link && !link.getAttribute('href')!.trim().startsWith('#')) event.preventDefault()
}
