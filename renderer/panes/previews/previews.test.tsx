/*
 * Mounts the PDF preview in a browser page with documents written by hand, so the real reader
 * opens and draws them. The pages are recognised by the canvas label, which is taken from the
 * words on the page.
 */
import '#core/look/index.css'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { PdfPreview } from './PdfPreview.tsx'

/** The smallest document that has pages with words on them. */
function pdfWith(...texts: string[]): string {
  // Each text gives two objects, a page and the stream that it draws. Objects 1 to 3 are the
  // shared ones, so the first text gets 4 and 5, the second 6 and 7.
  const pages = texts.flatMap((text, at) => {
    const stream = `BT /F1 24 Tf 20 100 Td (${text}) Tj ET`
    const font = '/Resources << /Font << /F1 3 0 R >> >>'
    return [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents ${5 + at * 2} 0 R ${font} >>`,
      `<< /Length ${stream.length} >>\nstream\n${stream}\nendstream`,
    ]
  })
  const kids = texts.map((_, at) => `${4 + at * 2} 0 R`).join(' ')
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${kids}] /Count ${texts.length} >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    ...pages,
  ]
  // An object's number is its place in the list plus one, so the order above must fit the
  // references.
  return `%PDF-1.4\n${objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('')}trailer << /Root 1 0 R >>`
}

it('leafs through the pages of a PDF document, and says what stands on them', async () => {
  showInWindow(<PdfPreview content={pdfWith('High water', 'Low water')} encoded={false} name="tides.pdf" />)
  await expect.element(page.getByRole('img', { name: 'High water' })).toBeVisible()
  await page.getByRole('button', { name: 'Forward' }).click()
  await expect.element(page.getByRole('img', { name: 'Low water' })).toBeVisible()
  await expect.element(page.getByText('2 / 2')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Forward' })).toBeDisabled()
})

it('says when a document is broken', async () => {
  // It begins like a PDF document but holds no objects, so opening it fails.
  showInWindow(<PdfPreview content="%PDF-1.4 nothing" encoded={false} name="tides.pdf" />)
  await expect.element(page.getByText('Preview unavailable')).toBeVisible()
})
