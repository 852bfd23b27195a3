/*
 * Makes 5,000 identities in a Node process of its own, under constant garbage collection, to show
 * that writing keys never stands still. A separate process is needed because a hang would block
 * the test itself.
 */
import { spawnSync } from 'node:child_process'
import { buildSync } from 'esbuild'
import { expect, test } from 'vitest'

test('as many keys as one likes are made without standing still', () => {
  // Bundled in memory to plain JavaScript, which the child gets as text.
  const { outputFiles } = buildSync({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `import { createRegistrations } from './identity.ts'
        const { loadBrowserIdentity } = createRegistrations({ registerSecret() {} })
        for (let at = 0; at < 5_000; at++) loadBrowserIdentity(String(at), null)`,
    },
    write: false,
    bundle: true,
    platform: 'node',
    format: 'esm',
  })
  const oftenCollecting = ['--gc-global', '--max-semi-space-size=1']
  const ended = spawnSync(process.execPath, [...oftenCollecting, '--input-type=module', '-e', outputFiles[0]!.text], {
    timeout: 60_000,
    // Who stands still there hears no other signal.
    killSignal: 'SIGKILL',
  })
  // A child killed at the timeout has the status null, so a hang fails here.
  expect([ended.status, String(ended.stderr)]).toEqual([0, ''])
}, 90_000)
