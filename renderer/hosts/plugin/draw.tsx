import { Component, type ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { stayHere } from '#renderer/hosts/links.ts'
import type { Registration } from './slots.ts'

class Boundary extends Component<{ onError(error: unknown): void; children: ReactNode }> {
  override state = { failed: false }
  static getDerivedStateFromError = () => ({ failed: true })

  override componentDidCatch(error: unknown) {
    this.props.onError(error)
  }

  override render() {
    return this.state.failed ? null : this.props.children
  }
}

/** Answers the function that draws it all again: what a component asks of the theme or the language is another then. */
export function drawInterface(mounts: readonly Registration[], onError: (error: unknown) => void): () => void {
  const place = document.getElementById('plugin-root')
  if (!place) throw new Error('the plugin host root is missing')
  const root = createRoot(place)
  // Here too: in this element ends every press that a component keeps to itself.
  place.addEventListener('click', stayHere)
  function draw() {
    root.render(
      <Boundary onError={onError}>
        {mounts.map(({ component: Part }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they stay as they are
          <Part key={at} />
        ))}
      </Boundary>,
    )
  }
  draw()
  return draw
}
