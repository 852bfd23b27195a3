// Runs in the browser beside the pages: reports what only an extension hears of. `report` is the host's ear.
globalThis.say = (event, ...values) => globalThis.report?.(JSON.stringify([event, ...values]))

chrome.windows.onBoundsChanged.addListener(({ id, left, top, width, height, state }) =>
  say('bounds', id, state, { x: left, y: top, width, height }),
)

// What this event says isn't always true at the time, nor the last word; a moment later the windows know. On a busy
// computer that moment is longer.
let looking = []
function lookForFocus(...times) {
  for (const timer of looking) clearTimeout(timer)
  looking = times.map((time) => setTimeout(look, time))
}
async function look() {
  const windows = await chrome.windows.getAll()
  say('focus', windows.find(({ focused }) => focused)?.id ?? null)
}
const soon = [40, 200, 800]
globalThis.focusMoved = () => lookForFocus(...soon, ...bubble())
chrome.windows.onFocusChanged.addListener(focusMoved)

// For some seconds after a page has changed its size, a bubble says so. While it is there, nothing tells of the focus.
let bubbleUntil = 0
function bubble() {
  const left = Math.ceil((bubbleUntil - Date.now()) / 250)
  return Array.from({ length: Math.max(0, left) }, (_, step) => (step + 1) * 250)
}

// The page that the person turned the wheel over has another size than before; others that follow it have not.
chrome.tabs.onZoomChange.addListener(({ tabId, oldZoomFactor, newZoomFactor, zoomSettings }) => {
  say('zoom', tabId, newZoomFactor, zoomSettings.scope, oldZoomFactor)
  bubbleUntil = Date.now() + 6_000
  lookForFocus(...soon, ...bubble())
})

// Before this line its interfaces may be missing.
say('began')
