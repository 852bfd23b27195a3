// A virtual display that dies with us, even when we are killed.
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { personsHands } from './hands.mjs'

/** Answers the display's name (":7") and the function that ends it. */
export async function virtualDisplay({ width = 1440, height = 900, hands: wantsHands = false } = {}) {
  const way = join(tmpdir(), `ridavuz-hands-${randomUUID().slice(0, 8)}`)
  const server = wantsHands
    ? `Xvnc -geometry ${width}x${height} -depth 24 -SecurityTypes None -rfbport -1 -rfbunixpath ${way}`
    : `Xvfb -screen 0 ${width}x${height}x24`
  // The shell lives as long as our end of its input; it lets go of pipe 3, so that its end tells of a server that died.
  const keeper = spawn(
    'sh',
    [
      '-c',
      `${server} -displayfd 3 -nolisten tcp >/dev/null 2>&1 & server=$!; exec 3>&-; read -r end; kill $server; wait; rm -f ${way}`,
    ],
    { stdio: ['pipe', 'ignore', 'ignore', 'pipe'], detached: true },
  )
  const end = () => keeper.stdin.end()
  const number = await new Promise((found, failed) => {
    let text = ''
    keeper.stdio[3].on('data', (data) => {
      text += data
      if (text.includes('\n')) found(text.trim())
    })
    keeper.stdio[3].once('end', () => failed(new Error('The virtual display did not start. Is Xvfb installed?')))
    keeper.once('error', failed)
  }).catch((error) => {
    end()
    throw error
  })
  const name = `:${number}`
  // Without a window manager nothing can be minimised, focused or closed by a person.
  const manager = spawn('openbox', ['--startup', 'echo ready'], {
    stdio: ['ignore', 'pipe', 'ignore'],
    env: { ...process.env, DISPLAY: name },
    detached: true,
  })
  // It runs that command once it manages windows. Where there is none, we go on without.
  await new Promise((ready) => {
    manager.stdout.on('data', (said) => /^ready$/m.test(said) && ready())
    manager.once('error', ready).once('exit', ready)
  })
  const hands = wantsHands ? await personsHands(way) : null
  for (const held of [keeper, keeper.stdin, keeper.stdio[3], manager, manager.stdout]) held.unref()
  if (!hands) return { name, end }
  return {
    ...{ name, hands },
    end() {
      hands.end()
      end()
    },
  }
}
