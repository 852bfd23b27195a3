// Copies and pastes for the host, which has no page with the focus. The text never stands in the document: it would come
// back with other line ends.
let order = {}
let text = ''

document.addEventListener('copy', (event) => {
  event.clipboardData.setData('text/plain', order.write)
  event.preventDefault()
})
document.addEventListener('paste', (event) => {
  text = event.clipboardData.getData('text/plain')
  event.preventDefault()
})

chrome.runtime.onMessage.addListener((given, _, answer) => {
  order = given
  text = ''
  const done = document.execCommand(given.read ? 'paste' : 'copy')
  answer(done && given.read ? text : done)
})
