/*
 * Checks the marks in a real browser, since themes, sizes and decoded pictures depend on the
 * styles and on the layout. Each test renders into a fresh root through `show`. Logos come with a
 * dynamic import, so tests that depend on them wait for the picture or the glyph before they look
 * at the rest.
 */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page } from 'vitest/browser'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { BrandMark, GlyphMark } from './BrandMark.tsx'
import { BRAND_KIND_GLYPHS, brandFallbackGlyph, brandKindOf } from './brandGlyphs.ts'

let root: Root
let host: HTMLElement
/**
 * Renders at once, so a test can look at the DOM on the next line.
 */
const show = (node: ReactNode) => flushSync(() => root.render(node))

beforeEach(() => {
  root = createRoot((host = document.body.appendChild(document.createElement('div'))))
})
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
  // One test sets the theme on the document itself, which outlives the root; the next test would
  // inherit it.
  delete document.documentElement.dataset['theme']
})

it.each([
  [['anthropic', ' OLLAMA '], 'model-local'],
  [[undefined, 'OpenAI'], 'endpoint'],
  [['', 'lm-studio'], 'model-local'],
  [['gemini'], 'model'],
  [[], 'model'],
])('tells the kind of provider by %j', (ids, kind) => {
  expect(brandKindOf(...ids)).toBe(kind)
})

it('picks the glyph by a word anywhere in the name, else by the kind', () => {
  const glyph = (name: string) => brandFallbackGlyph(name, 'agent')
  // "Sample" contains "amp", which shares a group with "groq".
  expect(glyph('Groq cloud')).toBe(glyph('Sample agent'))
  expect(glyph(' OLLAMA')).toBe(BRAND_KIND_GLYPHS['model-local'])
  // Two groups fit here; the earlier one in the table wins.
  expect(glyph('OpenCode Zed')).toBe(glyph('opencode'))
  expect(glyph('Mistral')).toBe(BRAND_KIND_GLYPHS.agent)
})

const mark = () => host.querySelector<HTMLElement>('[data-kind]')!

it('shows the logo for the theme, and is silent unless it stands alone', async () => {
  show(<BrandMark name="GitHub" service={brandKeyFor('GitHub')} kind="git" />)
  await vi.waitFor(() => expect(host.querySelectorAll('img').length).toBe(2))
  // Both pictures are in the DOM all the time, and the styles hide one of them. That is why the
  // theme can change below without another render.
  const shown = () => [...host.querySelectorAll('img')].filter((img) => img.checkVisibility()).map((img) => img.dataset)
  expect(shown()).toMatchObject([{ on: 'dark' }])
  document.documentElement.dataset['theme'] = 'light'
  expect(shown()).toMatchObject([{ on: 'light' }])
  const [picture] = host.querySelectorAll('img')
  // Rejects if the data URL doesn't hold a picture that the browser can draw.
  await picture!.decode()
  expect([mark().ariaHidden, mark().dataset['kind']]).toEqual(['true', 'image'])

  show(<BrandMark name="Grok" service="xai" kind="model" labelled />)
  await expect.element(page.getByRole('img', { name: 'Grok' })).toHaveAttribute('data-tile', 'dark')
})

it.each([
  [16, '13px'],
  [18, '15px'],
  [32, '15px'],
  [40, '20px'],
])('shows a glyph for who has no logo, at %i px one of %s', async (size, glyph) => {
  show(<BrandMark name="Context7" service="context7" kind="connector" size={size} />)
  // Until the logos have arrived the mark is empty, as it isn't known yet that this party has
  // none.
  await vi.waitFor(() => expect(host.querySelector('svg')?.style.width).toBe(glyph))
  expect([mark().dataset['kind'], mark().offsetWidth]).toEqual(['fallback', size])
})

it('takes a picture of the page over any logo, and tints an icon', () => {
  show(<BrandMark name="Mine" src="data:image/svg+xml,<svg/>" kind="plugin" />)
  // No tile: that is for logos from the table, and a picture of the page's own keeps them from
  // being asked for.
  expect([host.querySelectorAll('img').length, mark().dataset['tile']]).toEqual([1, undefined])
  show(<GlyphMark icon={<i />} />)
  expect([mark().dataset['tone'], mark().offsetWidth, mark().ariaHidden]).toEqual(['accent', 40, 'true'])
})
