/**
 * The page in a frame that becomes the app of a tool server. It has no origin and no network. Once it has its document, the
 * app talks with the window around it, and this page adds nothing to that.
 */
import { showDocument } from '#renderer/hosts/document.ts'
import { tellOfForms } from '#renderer/hosts/forms.ts'
import { stayHere } from '#renderer/hosts/links.ts'
import { lendStorage } from '#renderer/hosts/storage.ts'

export function startMcpAppHost(): void {
  if (parent === window) return
  addEventListener('message', mount)
  addEventListener('click', stayHere)
  tellOfForms()
  lendStorage()
  parent.postMessage({ type: 'ridavuz:mcp-app-host-ready' }, '*')
}

function mount({ source, data }: MessageEvent) {
  const isMount = source === parent && data?.type === 'ridavuz:mcp-app-mount' && typeof data.html === 'string'
  if (!isMount) return
  removeEventListener('message', mount)
  showDocument(data.html, 'mcp-app')
}
