/** Files of the plugin. They come from another origin than this page, and only as what they are asked for. */
export const loadScript = (url: URL): Promise<void> =>
  add(Object.assign(document.createElement('script'), { src: url.href }), 'the plugin entry failed to load')

export const loadStyle = (url: URL): Promise<void> =>
  add(
    Object.assign(document.createElement('link'), { rel: 'stylesheet', href: url.href }),
    'the plugin stylesheet failed to load',
  )

function add(element: HTMLScriptElement | HTMLLinkElement, failure: string) {
  element.crossOrigin = 'anonymous'
  return new Promise<void>((done, failed) => {
    element.onload = () => done()
    element.onerror = () => failed(new Error(failure))
    document.head.append(element)
  })
}
