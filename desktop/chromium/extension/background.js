// Runs in the browser beside the pages: reports what only an extension hears of. `report` is the host's ear.
globalThis.say = (event, ...values) => globalThis.report?.(JSON.stringify([event, ...values]))

chrome.windows.onBoundsChanged.addListener(({ id, left, top, width, height, state }) =>
  say('bounds', id, state, { x: left, y: top, width, height }),
)

// What this event says isn't always true at the time, nor the last word; a moment later the windows know.
let looking
chrome.windows.onFocusChanged.addListener(() => {
  clearTimeout(looking)
  looking = setTimeout(async () => {
    const windows = await chrome.windows.getAll()
    say('focus', windows.find(({ focused }) => focused)?.id ?? null)
  }, 40)
})

// The page that the person turned the wheel over has another size than before; others that follow it have not.
chrome.tabs.onZoomChange.addListener(({ tabId, oldZoomFactor, newZoomFactor, zoomSettings }) =>
  say('zoom', tabId, newZoomFactor, zoomSettings.scope, oldZoomFactor),
)

// Before this line its interfaces may be missing.
say('began')
