import { expect, test } from 'vitest'
import { engineStartError } from './startFailure.ts'
import { StderrTail } from './stderrTail.ts'

const texts = { hostTranslate: (key: string) => key }

test.each([
  ['Runtime store is ALREADY active in another process', 'another_ridavuz_is_running'],
  ['pid 7 owns delegated coordination; permission denied', 'another_ridavuz_is_working_in_this_folder'],
  ['daemon socket path /x has 120 bytes; this platform allows at most 108', 'local_connection_path_too_long'],
  ['failed to inspect config path /x: Not a directory (os error 20)', 'settings_path_not_directory'],
  ['failed to inspect config path /x: Permission denied', 'the_operating_system_blocked_ridavuz_from_o'],
  ['The Engine could not start: database or disk is full', 'disk_full'],
  ['The Engine could not start: EROFS: read-only file system, mkdir /x', 'disk_read_only'],
  ['failed to parse config at "relative.toml" (line 3)', 'ridavuz_exited_during_startup_check_its_con'],
  ['', 'ridavuz_exited_during_startup_check_its_con'],
])('“%s” means %s', (output, key) => {
  expect(engineStartError(output, { texts }).message).toBe(`engine.${key}`)
})

test.each([
  [['a\nb\n'], 'a\nb'],
  [['0123456789\nend'], 'end'],
  [['first\n', '12345678', 'last\n'], '5678last'],
  [['\u001b[31mred\u001b[0m'], 'red'],
])('the tail of %j is %j', (chunks, text) => {
  const tail = new StderrTail(chunks[0]?.startsWith('\u001b') ? 100 : 9)
  for (const chunk of chunks) tail.push(Buffer.from(chunk))
  expect(tail.text()).toBe(text)
})
