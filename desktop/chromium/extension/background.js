// Runs in the browser beside the pages: reports what only an extension hears of. `report` is the host's ear.
globalThis.say = (event, ...values) => globalThis.report?.(JSON.stringify([event, ...values]))

chrome.windows.onBoundsChanged.addListener(({ id, left, top, width, height, state }) =>
  say('bounds', id, state, { x: left, y: top, width, height }),
)

// What this event says isn't always true at the time, nor the last word; a moment later the windows know. On a busy
// computer that moment is longer.
let looking = []
chrome.windows.onFocusChanged.addListener(() => {
  for (const timer of looking) clearTimeout(timer)
  looking = [40, 200, 800].map((wait) => setTimeout(look, wait))
})
async function look() {
  const windows = await chrome.windows.getAll()
  say('focus', windows.find(({ focused }) => focused)?.id ?? null)
}

// The page that the person turned the wheel over has another size than before; others that follow it have not.
chrome.tabs.onZoomChange.addListener(({ tabId, oldZoomFactor, newZoomFactor, zoomSettings }) =>
  say('zoom', tabId, newZoomFactor, zoomSettings.scope, oldZoomFactor),
)

// Before this line its interfaces may be missing.
say('began')
