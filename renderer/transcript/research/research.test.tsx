/*
 * Pins the wording helpers through tables of inputs and expected texts, then draws the research
 * blocks in a window and reads their text content. The drawn case starts from an empty research
 * record and fills in one page and one source, so each expected text can be traced to one of them.
 */
import { expect, it, test } from 'vitest'
import type { WebResearch } from '#renderer/foundation/thread/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ResearchBlocks } from './ResearchBlocks.tsx'
import { fileSizeText, refusalText, urlHostLabel } from './texts.ts'

const nothing: WebResearch = { queries: [], sources: [], pages: [], files: [], refusal: null }

// Rounding decides the unit: 1_048_064 / 1024 is 1023.5, which rounds to 1024 and so moves on to 1
// MB instead of staying in KB. 1536 is 1.5 kilobytes and rounds up to 2.
test.each([
  [0, null],
  [512, '512 B'],
  [1536, '2 KB'],
  [1_048_064, '1 MB'],
  [1_572_864, '1.5 MB'],
])('%i bytes are %s', (bytes, text) => {
  expect(fileSizeText(bytes)).toBe(text)
})

test.each([
  [{ reason: 'content_filter', message: null }, translate('chatbot.safety_refusal')],
  [{ reason: 'self_harm', message: null }, translate('chatbot.safety_refusal_reason', { reason: 'self_harm' })],
  [{ reason: 'refusal', message: 'No.' }, translate('chatbot.safety_refusal_reason', { reason: 'No.' })],
])('a refusal %j says why, if there is more to say than that it is one', (refusal, text) => {
  expect(refusalText(refusal)).toBe(text)
})

it('shows what was read, where it leads, and no secret', () => {
  const page = { url: 'https://www.example.org/a', title: null, excerpt: 'api_key=sk-1234567890abcdef' }
  const source = { url: 'https://example.com/b', title: 'Ranges', snippet: 'Section 14', siteName: null }
  const blocks = { ...nothing, pages: [page], sources: [source] }
  const { element, show } = showInWindow(<ResearchBlocks blocks={blocks} />)
  expect(element.textContent).toMatch(/Page readexample\.org/)
  expect(element.textContent).toMatch(/Rangesexample\.comSection 14/)
  expect(element.textContent).not.toContain('sk-1234567890abcdef')
  show(<ResearchBlocks blocks={blocks} compact />)
  expect(element.textContent).not.toContain('Section 14')
  expect(urlHostLabel('nowhere')).toBe('nowhere')
})
