/**
 * What a field suggests (its `list`) opens in a window of its own, which a picture doesn't have. So it is drawn in the page, by
 * code in a world that the page can't see.
 */
export const suggestions = `(() => {
  const kinds = ['text', 'search', 'tel', 'url', 'email', 'number']
  const most = 100
  /** What is open: its field, the element that holds the rows, and the row that the keys have come to. */
  let open = null

  const fieldOf = (event) => {
    const [field] = event.composedPath()
    const takes = field instanceof HTMLInputElement && kinds.includes(field.type) && !field.disabled && !field.readOnly
    return takes && field.list ? field : null
  }
  const close = () => {
    open?.menu.remove()
    open = null
  }
  const mark = (at) => {
    open.at = at
    open.rows.forEach((row, index) => {
      row.style.cssText = 'padding: 2px 8px; white-space: nowrap;' +
        (index === at ? 'background: SelectedItem; color: SelectedItemText' : '')
    })
    open.rows[at]?.scrollIntoView({ block: 'nearest' })
  }

  function show(event, words) {
    close()
    const field = fieldOf(event)
    if (!field) return
    const fits = ({ value, label, disabled }) =>
      value && !disabled && (value + ' ' + label).toLowerCase().includes(words.toLowerCase())
    const options = [...field.list.options].filter(fits).slice(0, most)
    if (options.length === 0 || (options.length === 1 && options[0].value === field.value)) return

    const menu = document.createElement('div')
    const shadow = menu.attachShadow({ mode: 'closed' })
    const rows = options.map(({ value, label }) => {
      const row = document.createElement('div')
      row.textContent = label && label !== value ? value + ' – ' + label : value
      return row
    })
    shadow.append(...rows)
    menu.popover = 'manual'
    // Whatever lies outside an open dialog can't be used.
    const around = event.composedPath().find((at) => at instanceof HTMLDialogElement && at.matches(':modal'))
    ;(around ?? document.body).append(menu)
    const { left, top, bottom, width } = field.getBoundingClientRect()
    const isAbove = innerHeight - bottom < 120 && top > innerHeight - bottom
    const { fontSize, fontFamily, colorScheme } = getComputedStyle(field)
    const look = {
      all: 'initial', position: 'fixed', inset: 'auto', display: 'block', 'box-sizing': 'border-box', cursor: 'default',
      left: left + 'px', [isAbove ? 'bottom' : 'top']: (isAbove ? innerHeight - top : bottom) + 'px',
      'min-width': width + 'px', 'max-height': Math.min(240, isAbove ? top : innerHeight - bottom) + 'px',
      overflow: 'auto', border: '1px solid GrayText', background: 'Canvas', color: 'CanvasText',
      'font-size': fontSize, 'font-family': fontFamily, 'color-scheme': colorScheme,
    }
    for (const [name, value] of Object.entries(look)) menu.style.setProperty(name, value, 'important')
    menu.showPopover()
    open = { field, menu, shadow, rows, options, at: -1 }
    mark(-1)
  }

  function choose(at) {
    const { field, options } = open
    close()
    field.value = options[at].value
    field.dispatchEvent(new InputEvent('input', { bubbles: true, composed: true, inputType: 'insertReplacementText' }))
    field.dispatchEvent(new Event('change', { bubbles: true }))
  }

  const take = (event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('keydown', (event) => {
    const { key, isTrusted, altKey, ctrlKey, metaKey, shiftKey } = event
    if (!isTrusted || altKey || ctrlKey || metaKey || shiftKey) return
    if (!open) return void (key === 'ArrowDown' && show(event, fieldOf(event)?.value ?? ''))
    const { at, rows } = open
    if (key === 'ArrowDown') mark((at + 1) % rows.length)
    else if (key === 'ArrowUp') mark((at > 0 ? at : rows.length) - 1)
    else if (key === 'Enter' && at >= 0) choose(at)
    else if (key === 'Escape') close()
    else return
    take(event)
  }, true)
  for (const type of ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click']) {
    addEventListener(type, (event) => {
      if (!open || event.target !== open.menu) return
      take(event)
      const at = open.rows.indexOf(open.shadow.elementFromPoint(event.clientX, event.clientY))
      if (type === 'click' && at >= 0) choose(at)
    }, true)
  }
  for (const type of ['click', 'input']) {
    addEventListener(type, (event) => event.isTrusted && show(event, fieldOf(event)?.value ?? ''), true)
  }
  addEventListener('focusout', close, true)
  addEventListener('scroll', ({ target }) => target !== open?.menu && close(), true)
  addEventListener('resize', close)
})()`
