/*
 * Draws a tool's pictures and a reply with media on a dark ground in a real browser, and takes a
 * screenshot of them. The pretended Engine in world.answer serves bytes from files, by artifact id
 * or by path, and beforeEach renews both for the test. Opened opens the thread, without which the
 * media have no turn to belong to. The screenshot waits until three pictures have arrived.
 */
import '#core/look/index.css'
import { useEffect } from 'react'
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { EngineItem } from '#core/engine/conversation.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { createWorld, message } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ToolMediaList } from './ToolMediaList.tsx'

/**
 * 64 hex digits, the form that mediaRefOf and pieceOf demand; anything else would be refused
 * before a picture shows.
 */
const revision = 'a'.repeat(64)
/**
 * The number is padded to 64 digits and the path repeats the id, because typeOf accepts a tool's
 * picture only in that form. Fields in more come last and replace the usual ones.
 */
const artifact = (at: number, more: object = {}) => {
  const id = `art_image_${`${at}`.padStart(64, '0')}`
  return {
    ...{ id, item_id: 'call', kind: 'media', source: 'tool_media', path: `artifacts/${id}.image` },
    ...{ revision, content_type: 'image/png', ...more },
  }
}
/**
 * The id equals the item_id of the artifacts, or itemMediaRefs would drop them. The turn_id is
 * that of the turn made in beforeEach.
 */
const call = (artifacts: unknown[]) =>
  ({ id: 'call', turn_id: 'turn', kind: 'tool_call', status: 'completed', summary: '', artifacts }) as EngineItem

function sound() {
  const bytes = new Uint8Array(44 + 8000)
  const head = 'RIFF\x64\x1f\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x40\x1f\0\0\x40\x1f\0\0\x01\0\x08\0data\x40\x1f\0\0'
  bytes.fill(128)
  // The head is written over the first 44 bytes after the fill; the other way round, the fill
  // would wipe it out.
  for (const [at, sign] of [...head].entries()) bytes[at] = sign.charCodeAt(0)
  return bytes
}

async function picture() {
  // convertToBlob gives PNG unless told otherwise, which fits the content_type of the artifacts.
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
  world.answer = (_, { path }) => {
    const [name = '', query] = path.split('?')
    // readMediaBytes reads a file of the folder only if the Engine reports this ability.
    if (name === '/v1/runtime/info') return ok({ capabilities: { thread_scoped_reads: true } })
    const id = /\/artifacts\/(\w+)$/.exec(name)?.[1]
    if (!id && name !== '/v1/workspace/files/read') return undefined
    const asked = new URLSearchParams(query)
    const said = lie(asked)
    const file = files.get(id ?? asked.get('path') ?? '')
    // A number from lie is a status and wins even if the file is there. A file that isn't in the
    // map gives 404.
    if (typeof said === 'number' || !file) return refusal(typeof said === 'number' ? said : 404)
    const [offset, limit] = [Number(asked.get('offset')), Number(asked.get('limit'))]
    // subarray stops at the end of the file, so a limit beyond it gives just the rest. For the
    // 8,044 bytes of the sound, bytes is 8,044 and truncated is false.
    const bytes = file.subarray(offset, offset + limit)
    let signs = ''
    // btoa takes one sign per byte, with codes up to 255.
    for (const byte of bytes) signs += String.fromCharCode(byte)
    // What lie returned is spread last, so it can replace any field of the true answer.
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
  // The thread can be opened only once it is in the list, so the effect waits for that.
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
  await world.settle()
}

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('dark', async () => {
  await page.viewport(560, 700)
  const shot = await picture()
  const all = Array.from({ length: 7 }, (_, at) => artifact(at))
  // Only three of the seven have bytes. The first portion is four, so the fourth gets 404 and
  // shows its failure, and the other three stay behind "+3".
  for (const { id } of all.slice(0, 3)) files.set(id, shot)
  files.set('bell.wav', sound())
  showInWindow(
    <Opened>
      <div data-testid="grid" style={{ padding: 20, background: '#0b1020' }}>
      <ToolMediaList item={call(all)} expanded={false} />
      <MarkdownView text={'See ![The shot](shot.png) and hear ![](bell.wav) or ![](a.mp4)'} size="reading" mediaTurnId="turn" />
      </div>
    </Opened>,
    { world },
  )
  // The pictures arrive through an observer and several requests, so the count is polled. The
  // picture in the reply isn't among them: it has no id and waits for its button.
  await expect.poll(() => document.querySelectorAll('img').length).toBe(3)
  await page.getByTestId('grid').screenshot({ path: '/work/main/.build/media-dark.png' })
})
