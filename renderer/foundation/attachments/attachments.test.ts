/*
 * Checks the path of an attachment from the paste or file to the words that are sent. Pastes, file
 * mentions and prompts are tested as plain functions on strings. Pictures and files go through
 * `ingestFiles`, which answers with what was `added` and the sentences for what was `refused`. Its
 * third argument finds a file's path, and its last says whether the file leaves this computer. The
 * pictures are drawn on a canvas, so these tests need a real browser.
 */
import { describe, expect, it } from 'vitest'
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { scaledSize, uniqueImageName } from './images.ts'
import { ingestFiles } from './ingest.ts'
import {
  type AttachmentItem,
  attachmentLabel,
  checkImageLimits,
  formatSize,
  type ImageItem,
  imageItemFromData,
} from './items.ts'
import { insertAsBlock, isInsideOpenFence, isLongPaste, makePastedItem, previewText } from './pastes.ts'
import { cloudPromptText, composePrompt, fileMention, namedFiles, namesFiles } from './prompt.ts'
import { checkCloudTextFiles } from './textFiles.ts'

/**
 * The file claims to be `text/plain` whatever the canvas encoded. Code that trusted the declared
 * type would fail the tests below.
 */
async function picture(type = 'image/png', width = 4, height = 3, name = 'shot.png') {
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')!.fillRect(0, 0, width, height / 2)
  return new File([await canvas.convertToBlob({ type })], name, { type: 'text/plain' })
}

/** A picture of noise, which no encoding makes small. */
async function noise(width: number, height: number) {
  const canvas = new OffscreenCanvas(width, height)
  const pixels = new ImageData(width, height)
  // A second view of the same memory with one 32-bit word per pixel. Writing a word sets all four
  // channels at once, and `0xff000000` makes the alpha byte full on a little-endian machine.
  const words = new Uint32Array(pixels.data.buffer)
  // The numbers start from a fixed seed, so each run draws the same picture.
  for (let at = 0, seed = 1; at < words.length; at++)
    words[at] = (seed = Math.imul(seed, 1664525) + 1013904223) | 0xff000000
  canvas.getContext('2d')!.putImageData(pixels, 0, 0)
  return new File([await canvas.convertToBlob()], 'noise.png')
}

const text = (name: string, ...parts: BlobPart[]) => new File(parts, name)
/**
 * Finds no path for any file. Pictures, and files that leave this computer, have to get by without
 * one.
 */
const nowhere = () => null

describe('a paste', () => {
  // The limits from both sides: 1199 characters stay text and 1200 don't; 14 lines stay text and
  // 15 don't. Bare carriage returns aren't long, even 2000 of them.
  it.each([
    ['x'.repeat(1199), false],
    ['x'.repeat(1200), true],
    ['x\n'.repeat(13) + 'x', false],
    ['x\r\n'.repeat(14) + 'x', true],
    ['\r'.repeat(2000), false],
  ])('%#: becomes an attachment only when it is long', (paste, long) => expect(isLongPaste(paste)).toBe(long))

  // A block is closed only by a fence of the same character, at least as long and with nothing but
  // blanks behind it. Hence `~~~` doesn't close `~~~~`, and a fence followed by a word closes
  // nothing. Four spaces of indent make no fence. A backtick in the words after the opening fence
  // spoils one of backticks, but not one of tildes.
  it.each([
    ['```\ncode', true],
    ['```js\ncode\n```\n', false],
    ['``` a`b\ncode', false],
    ['    ```\ncode', false],
    ['~~~~\ncode\n~~~\n', true],
    ['~~~ a`b\r\ncode\r\n~~~~ \t\r\n', false],
    ['```\n~~~\n', true],
    ['```\n``` x\n', true],
  ])('%j: belongs into a block of code that is open', (draft, open) => {
    // Another fence stands right behind the caret. Only what comes before the caret may count.
    expect(isInsideOpenFence(`${draft}\`\`\``, draft.length)).toBe(open)
  })

  it('is refused when the message holds too many or too much', () => {
    const one = makePastedItem('a\r\nb\rc', []) as Extract<AttachmentItem, { kind: 'pasted' }>
    // Line breaks of all kinds become `\n` before counting, so the six characters of `a\r\nb\rc`
    // count as five.
    expect(one).toMatchObject({ text: 'a\nb\nc', lines: 3, chars: 5 })
    // Ten pastes are the most a message holds; this would be the eleventh.
    expect(makePastedItem('x', Array(10).fill(one))).toBe(translate('composer.pasted_limit'))
    // Beside the first paste, 102,397 characters still fit and one more doesn't. `chars` counts
    // characters and not UTF-8 bytes, of which `ä` takes two.
    expect(makePastedItem('ä'.repeat(102_398), [one])).toBe(translate('composer.pasted_limit'))
    expect(makePastedItem('ä'.repeat(102_397), [one])).toMatchObject({ chars: 102_397 })
  })

  it('comes back on lines of its own', () => {
    // The last two arguments are the selection that gets replaced, and the caret ends up right
    // behind the block. Line breaks are added only where none stand: in the second case both are
    // there already. A selection outside the text is pulled back into it.
    expect(insertAsBlock('abc', 'X', 1, 1)).toEqual({ text: 'a\nX\nbc', caret: 3 })
    expect(insertAsBlock('a\nbc\nd', 'X', 2, 4)).toEqual({ text: 'a\nX\nd', caret: 3 })
    expect(insertAsBlock('', 'X', 9, -1)).toEqual({ text: 'X', caret: 1 })
  })

  it('is shown by its beginning', () => {
    // The limits are lines first, then characters. The ellipsis stands on a line of its own when
    // lines are left out, and right behind the text when a line is cut.
    expect(previewText('a\nb', 1)).toBe('a\n…')
    expect(previewText('abc\nd', 1, 2)).toBe('ab…')
    expect(previewText('a\nb')).toBe('a\nb')
  })
})

describe('the words for the agent', () => {
  // A path inside the folder is shortened to the part below it, but `/home/me2` isn't inside
  // `/home/me`. Spaces call for double quotes, and a path that holds double quotes gets single
  // ones. With both kinds in the path, it stays unquoted.
  it.each([
    ['/home/me/a b.txt', '/home/me/', '@"a b.txt"'],
    ['/home/me2/a', '/home/me', '@/home/me2/a'],
    ['C:\\work\\a.txt', 'C:\\work', '@a.txt'],
    ['/x/say "hi".txt', null, `@'/x/say "hi".txt'`],
    [`/x/it's "odd"`, null, `@/x/it's "odd"`],
  ])('mention %s in %s as %s', (path, folder, mention) => expect(fileMention(path, folder)).toBe(mention))

  it.each([
    ['Compare @/a/b.txt, @~/c and @"../d e.txt" with @src/f.ts.', ['/a/b.txt', '~/c', '../d e.txt']],
    ['me@/a, or "@/a"', []],
    ['> They say @/a\n```\n@/b\n```\n@/c', ['/c']],
    ['~~~\n@/a', []],
  ])('%j names the files %j out of the folder', (words, paths) => {
    const file = (path: string): AttachmentItem => ({ id: path, kind: 'file', name: path, path })
    const pasted = makePastedItem('@/pasted', []) as AttachmentItem
    // Attached files come before those named in the text. `/x/in` lies in the folder and the
    // paste's own `@/pasted` isn't a mention by the person, so neither appears.
    expect(namedFiles(words, [file('/x/in'), pasted, file('/y')], '/x')).toEqual(['/y', ...paths])
    expect(namesFiles(words)).toBe(paths.length > 0)
  })

  // These pastes hold mentions and fences of their own. Once such a paste is part of the prompt,
  // reading the prompt back must not take its mentions for the person's, even where its own fences
  // open and close blocks.
  it.each(['See @/b', '~~~\n@/b\n~~~\n@/c', '```\n```\n@/b'])('leave %j pasted when all of it comes back', (text) => {
    const items = [
      makePastedItem(text, []) as AttachmentItem,
      { id: 'a', kind: 'file', name: 'a', path: '/a' } as const,
    ]
    const sent = composePrompt('Look at @/mine', items, '/x')
    expect(sent).toContain(text)
    // Only the mention in the message and the attached file are found; `/b` and `/c` from the
    // pastes are not.
    expect(namedFiles(sent, [], '/x')).toEqual(['/mine', '/a'])
  })

  it('put message, pastes and files one after the other', () => {
    const paste = makePastedItem('pasted', []) as AttachmentItem
    const file = (path: string): AttachmentItem => ({ id: path, kind: 'file', name: path.slice(1), path })
    const items = [file('/a'), paste, file('/b')]
    // The parts are parted by a blank line, and the files share one line at the end, although a
    // paste was attached between them.
    expect(composePrompt('Look', items, null)).toBe('Look\n\npasted\n\n@/a @/b')
    expect(composePrompt('', [file('/a')], '/')).toBe('@a')
    // Paths mean nothing away from this computer, so the cloud prompt leaves the files out. When
    // there is neither message nor paste, their names stand in for the words.
    expect(cloudPromptText('Look', items)).toBe('Look\n\npasted')
    expect(cloudPromptText('', [file('/a'), file('/b')])).toBe('a, b')
  })
})

describe('a picture', () => {
  it('is known by its bytes, and gets the name that fits them', async () => {
    const files = [
      await picture('image/png'),
      await picture('image/png'),
      await picture('image/jpeg', 4, 3, 'photo.jpeg'),
      await picture('image/png', 4, 3, 'photo.jpg'),
      await picture('image/webp', 4, 3, ' '),
    ]
    const { added, refused } = await ingestFiles(files, [], nowhere, false)
    expect(refused).toEqual([])
    // The second `shot.png` gets a number, as the name is taken. `photo.jpeg` keeps its ending
    // because that fits its bytes, while the PNG called `photo.jpg` is renamed. A blank name is
    // replaced altogether.
    expect(added.map(({ name }) => name)).toEqual([
      'shot.png',
      'shot-2.png',
      'photo.jpeg',
      'photo.png',
      'pasted-image.webp',
    ])
    expect(added[2]).toMatchObject({ mime: 'image/jpeg', width: 4, height: 3, bytes: files[2]!.size })
  })

  it('gets a name of at most 160 characters that nobody has', () => {
    // The ending counts towards the limit: 156 letters and `.gif` make 160. When that name is
    // taken, `-2` needs two more places, so 154 letters are left.
    const long = uniqueImageName('x'.repeat(200), new Set(), 'image/gif')
    expect([long.length, long.slice(-5)]).toEqual([160, 'x.gif'])
    expect(uniqueImageName('x'.repeat(200), new Set([long]), 'image/gif')).toMatch(/^x{154}-2\.gif$/)
    expect(uniqueImageName('', new Set(), 'image/png')).toBe('pasted-image.png')
    // A name that is nothing but a dot and letters counts as the stem, so the ending is added once
    // more.
    expect(uniqueImageName('.png', new Set(), 'image/png')).toBe('.png.png')
  })

  it('is made smaller until it fits, and says so', async () => {
    const big = await noise(1400, 1000)
    // Makes sure the picture really is too large. Otherwise the test would pass without anything
    // having been scaled.
    expect(big.size).toBeGreaterThan(ATTACHMENT_LIMITS.bytes)
    const { added, refused } = await ingestFiles([big], [], nowhere, false)
    expect(refused).toEqual([])
    const [item] = added as ImageItem[]
    expect(item!.bytes).toBeLessThanOrEqual(ATTACHMENT_LIMITS.bytes)
    // `atob` gives one character per byte, so the noted size must be that of the data that is
    // sent, not of the original.
    expect(atob(item!.dataBase64)).toHaveLength(item!.bytes)
    expect(item!.resized).toMatchObject({ originalBytes: big.size, originalWidth: 1400, originalHeight: 1000 })
    expect(attachmentLabel(item!)).toBe(`${item!.name} (${item!.resized!.summary})`)
  })

  it('is never longer or larger than allowed, nor without width', () => {
    const { side, pixels } = ATTACHMENT_LIMITS
    // A side never falls below one pixel: 16,000 by 1 is brought down to the longest side allowed,
    // yet keeps a height of 1. Likewise 3 times 0.01 is 0.03, which becomes 1.
    expect(scaledSize(16_000, 1, 1)).toEqual({ width: side, height: 1 })
    const { width, height } = scaledSize(7900, 7900, 1)
    expect(width * height).toBeLessThanOrEqual(pixels)
    expect(scaledSize(3, 3, 0.01)).toEqual({ width: 1, height: 1 })
  })

  it('is refused with its own reason when it is empty, broken or one too many', async () => {
    // Too few bytes to be a picture, whatever the name says.
    const broken = new File([new Uint8Array([0x89, 0x50, 0x4e, 0x47, 1, 2, 3])], 'broken.png')
    const empty = new File([], 'empty.png', { type: 'image/png' })
    const ten = Array.from({ length: 10 }, () => imageItemFromData('image/png', 'QUJD'))
    const refusals = async (file: File, items: AttachmentItem[] = []) =>
      (await ingestFiles([file], items, nowhere, false)).refused
    expect(await refusals(broken)).toEqual([translate('composer.images_unreadable', { name: 'broken.png' })])
    expect(await refusals(empty)).toEqual([translate('composer.images_unreadable', { name: 'empty.png' })])
    // The picture itself is fine here; it is refused because ten are attached already.
    expect(await refusals(await picture(), ten)).toEqual([translate('composer.images_count', { count: 10 })])
  })

  it('comes back from a message with its size', () => {
    // Four base64 characters hold three bytes, less one for each `=` at the end. The size is thus
    // known from the text.
    expect(['QUJD', 'QUI=', 'QQ=='].map((data) => imageItemFromData('image/png', data).bytes)).toEqual([3, 2, 1])
    // `bytes` is set by hand, so no large data is needed. One such picture passes; two add up to
    // 6,000,000 bytes, more than the 5 MB that the message names.
    const heavy = { ...imageItemFromData('image/png', 'QUJD'), bytes: 3_000_000 }
    expect(checkImageLimits([heavy])).toBeNull()
    expect(checkImageLimits([heavy, heavy])).toBe(translate('composer.images_total', { size: 5 }))
    // Kilobytes are rounded to whole numbers, so 1536 bytes, which is 1.5 KB, read as `2 KB`.
    // Megabytes keep one decimal.
    expect([formatSize(1023), formatSize(1536), formatSize(5_242_880)]).toEqual(['1023 B', '2 KB', '5.0 MB'])
  })
})

describe('a file', () => {
  it('is attached once, by its path; one that lies nowhere is refused', async () => {
    const pathOf = async (file: File) => (file.name === 'lost' ? null : `/work/${file.name}`)
    const files = [text('a.txt', 'a'), text('a.txt', 'a'), text('call.MP3', 'x'), text('lost', 'x')]
    const { added, refused } = await ingestFiles(files, [], pathOf, false)
    // The second `a.txt` has the same path and is passed over without a word: it is in neither
    // list. Only the recording carries its file along as `clip`, and its ending is recognised in
    // capitals too.
    expect(added).toMatchObject([{ path: '/work/a.txt' }, { path: '/work/call.MP3', clip: files[2] }])
    expect(added[0]).not.toHaveProperty('clip')
    expect(refused).toEqual([translate('composer.file_unknown', { name: 'lost' })])
  })

  // Here the text itself is sent, so size, length and encoding all matter. One file may be too
  // long alone, as with 24,001 characters, or only together with others: three times 16,001 makes
  // 48,003, and just the third is refused. Two files of the same name clash even when their
  // contents differ.
  it.each<[string, File[], 'limits' | 'text' | 'format' | null]>([
    ['plain text', [text('a', 'grüß')], null],
    ['empty', [text('a')], 'limits'],
    ['attached already', [text('a', 'x'), text('a', 'y')], 'limits'],
    ['too large to be read', [text('a', 'x'.repeat(80_000))], 'text'],
    ['too long', [text('a', 'x'.repeat(24_001))], 'text'],
    ['too long with the others', ['a', 'b', 'c'].map((name) => text(name, 'x'.repeat(16_001))), 'text'],
    ['with a broken byte', [text('a', new Uint8Array([0x61, 0xff]))], 'format'],
    ['with a NUL', [text('a', 'a\0b')], 'format'],
  ])('that leaves this computer, %s', async (_, files, problem) => {
    const { refused } = await ingestFiles(files, [], nowhere, true)
    const key = { limits: 'cloud_file_limits', text: 'cloud_text_limits', format: 'cloud_file_format' } as const
    // In each case it is the last file that is refused, and it alone; those before it are
    // accepted.
    const name = files.at(-1)!.name
    expect(refused).toEqual(problem ? [translate(`composer.${key[problem]}`, { name })] : [])
  })

  it('that was attached for this computer must be attached anew for another', () => {
    // This item has only a path and none of the file's text, so there is nothing that could be
    // sent elsewhere.
    const item: AttachmentItem = { id: '1', kind: 'file', name: 'a', path: '/a' }
    expect(checkCloudTextFiles([item])).toBe(translate('composer.cloud_file_reattach', { name: 'a' }))
  })
})
