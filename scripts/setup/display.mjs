// A virtual display that dies with us, even when we are killed.
import { spawn } from 'node:child_process'

/** Answers the display's name (":7") and the function that ends it. */
export async function virtualDisplay({ width = 1440, height = 900 } = {}) {
  const keeper = spawn(
    'sh',
    [
      '-c',
      `Xvfb -displayfd 3 -screen 0 ${width}x${height}x24 -nolisten tcp >/dev/null 2>&1 & server=$!; read -r end; kill $server`,
    ],
    { stdio: ['pipe', 'ignore', 'ignore', 'pipe'], detached: true },
  )
  const number = await new Promise((found, failed) => {
    let text = ''
    keeper.stdio[3].on('data', (data) => {
      text += data
      if (text.includes('\n')) found(text.trim())
    })
    keeper.once('error', failed)
    keeper.once('exit', () => failed(new Error('The virtual display did not start. Is Xvfb installed?')))
  })
  const name = `:${number}`
  // Without a window manager nothing can be minimised, focused or closed by a person.
  const manager = spawn('openbox', [], { stdio: 'ignore', env: { ...process.env, DISPLAY: name }, detached: true })
  manager.once('error', () => {})
  for (const held of [keeper, manager, keeper.stdin, keeper.stdio[3]]) held.unref()
  await new Promise((ready) => setTimeout(ready, 150))
  return { name, end: () => keeper.stdin.end() }
}
