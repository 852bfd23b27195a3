import type { ServerResponse } from 'node:http'
import type { EventOut } from './route.ts'

/** Opens an event stream. Its headers go out at once: readers show "live" on them. */
export function openEvents(response: ServerResponse): EventOut {
  response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-store' })
  response.flushHeaders()
  response.socket?.setNoDelay(true)
  const room = () =>
    new Promise<void>((done) => {
      const settled = () => {
        response.off('drain', settled)
        response.off('close', settled)
        done()
      }
      response.on('drain', settled)
      response.on('close', settled)
    })
  return {
    async event(name, json, id) {
      if (response.destroyed) return
      // JSON has no line breaks of its own, so one data line takes all of it.
      if (
        !response.write(`${id === undefined ? '' : `id: ${id}\n`}event: ${name}\ndata: ${json}\n\n`) &&
        !response.destroyed
      )
        await room()
    },
    comment() {
      if (!response.destroyed) response.write(': keep\n\n')
    },
  }
}
