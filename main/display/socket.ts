export interface Socket {
  send(bytes: Uint8Array): void
  close(): void
  /** Null: it has said something that isn't bytes. */
  listen(listener: { heard(bytes: Uint8Array | null): void; ended(): void }): void
}

export type OpenSocket = (address: string) => Promise<Socket>

/** Completes once it is open. What comes before somebody listens waits for them. */
export const openSocket: OpenSocket = async (address) => {
  // Only who watches a screen needs it.
  const { WebSocket } = await import('undici')
  const socket = new WebSocket(address)
  socket.binaryType = 'arraybuffer'
  const early: (Uint8Array | null)[] = []
  let hear = (bytes: Uint8Array | null): void => {
    early.push(bytes)
  }
  let isOver = false
  let end = () => {
    isOver = true
  }
  socket.onmessage = ({ data }) => hear(data instanceof ArrayBuffer ? new Uint8Array(data) : null)
  await new Promise<void>((done, failed) => {
    socket.onopen = () => done()
    socket.onerror = () => socket.close()
    socket.onclose = () => {
      failed(new Error('display closed before it opened'))
      end()
    }
  })
  return {
    send: (bytes) => void (socket.readyState === socket.OPEN && socket.send(bytes)),
    close: () => socket.close(),
    listen({ heard, ended }) {
      hear = heard
      end = ended
      for (const bytes of early.splice(0)) heard(bytes)
      if (isOver) ended()
    },
  }
}
