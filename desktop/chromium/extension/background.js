// Runs in the browser beside the pages: reports what only an extension hears of. `report` is the host's ear.
globalThis.say = (event, ...values) => globalThis.report?.(JSON.stringify([event, ...values]))

chrome.windows.onBoundsChanged.addListener(({ id, left, top, width, height, state }) =>
  say('bounds', id, state, { x: left, y: top, width, height }),
)
chrome.windows.onFocusChanged.addListener((id) => say('focus', id))
chrome.tabs.onZoomChange.addListener(({ tabId, newZoomFactor }) => say('zoom', tabId, newZoomFactor))

// Before this line its interfaces may be missing.
say('began')
