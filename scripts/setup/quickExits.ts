// A dialog on its way out still takes the presses that hit its backdrop, so a test that goes on at once would press nothing.
// Popups are gone as soon as they are closed, but in the tests of the kit itself.
import { beforeEach } from 'vitest'

const style = document.createElement('style')
style.textContent = '[data-ending-style] { transition: none !important; animation: none !important }'

beforeEach(({ task }) => {
  if (!task.file.filepath.includes('/renderer/kit/')) document.head.append(style)
})
