import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { ConnectHost } from '#renderer/shell/slots.ts'

// Most people connect once.
fill(
  ConnectHost,
  lazyPart(async () => (await import('./dialog/ConnectHost.tsx')).ConnectHost),
)
