import { followFences } from '#renderer/content/markdown/lines.ts'

const mostSlides = 50
const separator = /^[ \t]*<!--\s*slide\s*-->[ \t]*$/i

/** The Markdown of each slide in a carousel's fence; at least one. */
export function carouselSlides(body: string): string[] {
  const fences = followFences()
  let slide: string[] = []
  const slides = [slide]
  for (const line of body.split(/\r?\n/)) {
    if (!fences.isCode(line) && separator.test(line)) slides.push((slide = []))
    else slide.push(line)
  }
  const sources = slides.flatMap((lines) => lines.join('\n').trim() || [])
  return sources.length > 0 ? sources.slice(0, mostSlides) : ['']
}
