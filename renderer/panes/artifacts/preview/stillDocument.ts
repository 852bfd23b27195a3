/** Documents of the agent as they stand, for frames in which nothing runs. They load nothing either. */

const policy = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; base-uri 'none'; form-action 'none'"

const drawingStyle = `
  body { box-sizing: border-box; display: grid; place-items: center; min-height: 100vh; margin: 0; padding: 16px; background: none }
  svg { max-width: 100%; height: auto }`

function still(html: string, style = ''): string {
  const page = new DOMParser().parseFromString(html, 'text/html')
  // What would send the document elsewhere, or say what it may do.
  for (const directive of page.querySelectorAll('base, meta[http-equiv]')) directive.remove()
  // To places in the document itself. Without its name these would lead to the page around it.
  for (const link of page.querySelectorAll('a[href^="#"]')) {
    link.setAttribute('href', `about:srcdoc${link.getAttribute('href')}`)
  }
  // Before anything that it is about.
  page.head.insertAdjacentHTML(
    'afterbegin',
    `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}">${style && `<style>${style}</style>`}`,
  )
  return `<!doctype html>${page.documentElement.outerHTML}`
}

export const stillPage = (html: string): string => still(html)

export const stillDrawing = (svg: string): string => still(svg, drawingStyle)
