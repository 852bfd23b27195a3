/*
 * Runs the media of replies, tool calls and mentions through a real browser, from the markdown or
 * the item down to the elements on the page. A pretended Engine answers from files, and lie lets a
 * test bend or refuse its answers. beforeEach renews these before every test, so a test fills them
 * first and renders afterwards. Opened brings thread "t" to the front, and its turn "turn" is the
 * one that all the media are looked up in.
 */
import '#core/look/index.css'
import { useEffect } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { EngineItem } from '#core/engine/conversation.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { createWorld, message } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ToolMediaList } from './ToolMediaList.tsx'

const revision = 'a'.repeat(64)
/**
 * artifact(8) gets an id of 63 zeros and an 8, which counts as hex digits. With more, a test can
 * spoil a single field and keep the rest valid.
 */
const artifact = (at: number, more: object = {}) => {
  const id = `art_image_${`${at}`.padStart(64, '0')}`
  return {
    ...{ id, item_id: 'call', kind: 'media', source: 'tool_media', path: `artifacts/${id}.image` },
    ...{ revision, content_type: 'image/png', ...more },
  }
}
const call = (artifacts: unknown[]) =>
  ({ id: 'call', turn_id: 'turn', kind: 'tool_call', status: 'completed', summary: '', artifacts }) as EngineItem

/**
 * 8,000 bytes of body follow a head of 44. The first test expects the player to find a duration of
 * exactly 1 second in them.
 */
function sound() {
  const bytes = new Uint8Array(44 + 8000)
  const head = 'RIFF\x64\x1f\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x40\x1f\0\0\x40\x1f\0\0\x01\0\x08\0data\x40\x1f\0\0'
  bytes.fill(128)
  // All signs of the head have codes below 256, so each fills one byte.
  for (const [at, sign] of [...head].entries()) bytes[at] = sign.charCodeAt(0)
  return bytes
}

async function picture() {
  const canvas = new OffscreenCanvas(40, 30)
  canvas.getContext('2d')!.fillRect(0, 0, 40, 15)
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
}

let files = new Map<string, Uint8Array>()
let world = createWorld()
/** What the Engine says instead of the truth. */
let lie: (asked: URLSearchParams) => object | number = () => ({})

beforeEach(() => {
  files = new Map()
  lie = () => ({})
  world = createWorld()
  world.thread('t', {}, [message('m', 'Hello')]).turns.push({ id: 'turn', thread_id: 't', status: 'completed' })
  // It stands in for two reads: an artifact by its id, and a file of the folder by its path. For
  // other requests, apart from the runtime info, it returns undefined.
  world.answer = (_, { path }) => {
    const [name = '', query] = path.split('?')
    if (name === '/v1/runtime/info') return ok({ capabilities: { thread_scoped_reads: true } })
    const id = /\/artifacts\/(\w+)$/.exec(name)?.[1]
    if (!id && name !== '/v1/workspace/files/read') return undefined
    const asked = new URLSearchParams(query)
    const said = lie(asked)
    // Artifacts and files share one map, so the key is an id for the one and a path for the other.
    const file = files.get(id ?? asked.get('path') ?? '')
    if (typeof said === 'number' || !file) return refusal(typeof said === 'number' ? said : 404)
    const [offset, limit] = [Number(asked.get('offset')), Number(asked.get('limit'))]
    const bytes = file.subarray(offset, offset + limit)
    let signs = ''
    for (const byte of bytes) signs += String.fromCharCode(byte)
    // These fields must agree with each other, since pieceOf checks offset, bytes, truncated and
    // size against what was asked. Whatever lie adds comes last and breaks that on purpose.
    return ok({
      ...(id ? { artifact: { id, path: `artifacts/${id}.image` } } : { path: asked.get('path') }),
      ...{ size: file.length, revision, offset, bytes: bytes.length, truncated: offset + bytes.length < file.length },
      ...{ encoding: 'base64', content: btoa(signs), ...said },
    })
  }
})

function Opened({ children }: { children: React.ReactNode }) {
  const open = useApp(({ open }) => open)
  const isListed = useApp(({ conversations }) => conversations.some(({ id }) => id === 't'))
  // Opening depends on the list of conversations, which can arrive after the first render.
  useEffect(() => {
    if (isListed) open('t')
  }, [open, isListed])
  return children
}

async function showReply(text: string) {
  showInWindow(
    <Opened>
      <MarkdownView text={text} size="reading" mediaTurnId="turn" />
    </Opened>,
    { world },
  )
  // The world settles before a test looks for buttons, so the thread and its turn are there by
  // then.
  await world.settle()
}

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('files of the folder that a reply shows come when they are asked for, and play', async () => {
  files.set('shot.png', await picture()).set('bell.wav', sound())
  await showReply('See ![The shot](shot.png) and hear ![](bell.wav)')
  await button('Preview current file: The shot').click()
  // The name is matched exactly, so this is the button of the loaded thumbnail and not the earlier
  // "Preview current file".
  await expect.element(button('Preview The shot')).toBeVisible()
  await button('Preview current file: bell.wav').click()
  await expect.poll(() => document.querySelector('audio')?.duration).toBe(1)
  // The pressed button is gone by now, and the focus rests on the span around the player.
  expect(document.querySelector('[data-returned-media="audio/wav"]')).toBe(document.activeElement)
})

// Each row has a path, the words expected, and what to prepare. The first two files hold something
// other than their ending says, so the check of the first bytes refuses them; the third doesn't
// exist and gets 404.
test.each<[string, string, () => void]>([
  ['clip.mp4', 'clip.mp4 · This format can’t play here.', () => files.set('clip.mp4', sound())],
  ['a.png', 'a.png · This image could not be displayed.', () => files.set('a.png', new TextEncoder().encode('<svg/>'))],
  ['gone.wav', 'gone.wav · Preview unavailable', () => {}],
  [
    'long.wav',
    'long.wav · Inline previews are limited to 16 MiB.',
    () => {
      files.set('long.wav', sound())
      // The file itself is small, but the answer claims 20 MiB. That is above the 16 MiB for
      // clips, and the claim alone stops the read.
      lie = () => ({ size: 20 * 1024 ** 2 })
    },
  ],
  [
    'turns.wav',
    'turns.wav · Preview unavailable',
    () => {
      // 5 MiB is more than one piece of 4 MiB, so a second request follows at offset 4,194,304.
      const long = new Uint8Array(5 * 1024 ** 2)
      long.set(sound())
      files.set('turns.wav', long)
      // The first piece is true and the second names another revision, as if the file had changed
      // in between. The pieces mustn't be joined, so nothing plays.
      lie = (asked) => (asked.get('offset') === '0' ? {} : { revision: 'b'.repeat(64) })
    },
  ],
])('%s shows only words', async (path, words, prepare) => {
  prepare()
  await showReply(`![](${path})`)
  await button(`Preview current file: ${path}`).click()
  await expect.element(page.getByRole('status').filter({ hasText: words })).toBeVisible()
  // After a failure no half-made player or broken picture may be left.
  expect(document.querySelector('audio, video, img')).toBeNull()
})

test('pictures of a tool come by themselves when they are seen, four at a time', async () => {
  const shot = await picture()
  const all = Array.from({ length: 7 }, (_, at) => artifact(at))
  for (const { id } of all) files.set(id, shot)
  lie = vi.fn(() => 503)
  // One is deleted, one belongs to another call and one is no record. itemMediaRefs drops all
  // three, so they take no place in the first four and don't add to "+3".
  const wrong = [artifact(8, { change: 'deleted' }), artifact(9, { item_id: 'other' }), null]
  const { element } = showInWindow(
    <Opened>
      <ToolMediaList item={call([...wrong, ...all])} expanded={false} />
    </Opened>,
    { world },
  )
  // Nobody has pressed anything: the four visible pictures asked by themselves and failed, and the
  // three others aren't mounted yet.
  await expect.poll(() => element.textContent).toBe(`${'Tool image · Preview unavailableTry again'.repeat(4)}+3`)
  lie = () => ({})
  // Only the first is tried again, so one picture shows. The other three failures stay, although
  // the Engine would answer now.
  await button('Try again').first().click()
  await expect.element(button('Preview Tool image')).toBeVisible()
  await button('Show more +3').click()
  // The one tried again and the three newly mounted, which load by themselves, make four.
  await expect.poll(() => element.querySelectorAll('img').length).toBe(4)
})

// The percent sign checks that a mention is taken literally: MentionMedia encodes it before the
// path is read as an address. No file is needed, since nothing is read until the button is
// pressed.
test('a sound that a person mentions can be played, a picture stays a mention', async () => {
  showInWindow(
    <Opened>
      <MarkdownView text={'@"my 5% bell.wav" @shot.png'} mentions mentionsTurnId="turn" />
    </Opened>,
    { world },
  )
  await expect.element(button('Preview current file: my 5% bell.wav')).toBeVisible()
  // Only the sound has a preview, so the picture has remained a mention.
  expect(document.querySelectorAll('[data-returned-media]').length).toBe(1)
})
