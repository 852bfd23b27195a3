import { expect, test } from 'vitest'
import { cleanReason, humanErrorText, imagesRefusedText, notSentText } from './reasons.ts'

const error = (message: unknown) => ({ error: { message } })

test('reasons become one short line, and codes none', () => {
  expect(cleanReason(` one\n\t\u0000two ${'😀'.repeat(400)}`)).toBe(`one two ${'😀'.repeat(292)}`)
  expect([undefined, 7, ' \n', {}].map(cleanReason)).toEqual([null, null, null, null])
  const bodies = [
    error('membership_revision_stale'),
    { error: { message: 'a.b:c-d' }, message: 'Gone' },
    { error: 'It is\nover.' },
    { error: 'gone', message: ' ' },
    'Gone',
    null,
  ]
  expect(bodies.map(humanErrorText)).toEqual([null, 'Gone', 'It is over.', 'gone', null, null])
})

test('a message that wasn’t taken says why in a sentence', () => {
  const messages = ['Failed to start: failed to read x: no room', 'failed to start', 'éa\nstack', '', 5, undefined]
  expect(messages.map((message) => notSentText(error(message)))).toEqual([
    ...['Not sent: No room', 'Not sent: Failed to start', 'Not sent: Éa', null, null, null],
  ])
  const pictures = [error('too dark\nto see'), { error: 'too big' }, { error: ' ', message: 'no' }, {}, null]
  expect(pictures.map(imagesRefusedText)).toEqual([
    ...['Too dark', 'Too big', 'No'].map((why) => `Your images weren’t sent. ${why}`),
    ...Array(2).fill('Your images weren’t sent. They are still here.'),
  ])
})
