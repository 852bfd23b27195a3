/*
 * A panel is one script that hands over one module. `require` gives it what pages share, and `apply` gets the context: what
 * is around the panel, and what it may do. It has no network, and keeps things only in its settings.
 */
let react
let context

__ModuleLoader__.load({
  id: 'notepad',
  factory(require) {
    react = require('react')
    return {
      apply(given) {
        context = given
        context.slots.register({ name: 'workpane.panel' }, Notepad)
      },
    }
  },
})

/** All that the settings take. */
const mostNotes = 128
const mostBytes = 65_536

/** Each project has its note. A setting's name can't be long, and paths differ at their ends. */
const nameFor = ({ path }) => `note ${(path ?? '').slice(-120)}`

function Notepad() {
  const { workspace } = context
  const project = react.useSyncExternalStore(workspace.subscribe, workspace.getSnapshot)
  const name = nameFor(project)
  // A new one for each project, so that no note is ever saved as another's.
  return react.createElement(Note, { key: name, name, label: project.name ? `Notes for ${project.name}` : 'Notes' })
}

function Note({ name, label }) {
  const { settings } = context
  const [text, setText] = react.useState(() => String(settings.get(name, '')))
  const [state, setState] = react.useState(settings.writable ? '' : 'Read only')
  const isUnsaved = react.useRef(false)

  // Another window may show the same note.
  react.useEffect(
    () =>
      settings.onChange((all) => {
        if (!isUnsaved.current) setText(String(all[name] ?? ''))
      }),
    [settings, name],
  )

  // At once: a panel can be closed after any letter, and nothing that it says then is heard.
  function write({ target: { value } }) {
    setText(value)
    const all = { ...settings.getAll(), [name]: value }
    // One that is empty needs no place.
    if (!value) delete all[name]
    const bytes = new TextEncoder().encode(JSON.stringify(all)).length
    isUnsaved.current = bytes > mostBytes || Object.keys(all).length > mostNotes
    if (isUnsaved.current) {
      setState('Not saved: your notes are full. Shorten some, or empty one.')
      return
    }
    settings.replace(all)
    setState('Saved')
  }

  const field = { value: text, 'aria-label': label, placeholder: `${label}…`, readOnly: !settings.writable }
  return react.createElement(
    'div',
    { style: styles.page },
    react.createElement('textarea', { ...field, style: styles.text, onChange: write }),
    react.createElement('div', { role: 'status', style: styles.state }, state),
  )
}

const styles = {
  page: { display: 'grid', gap: 6, padding: 12 },
  text: {
    ...{ boxSizing: 'border-box', width: '100%', minHeight: 360, maxHeight: 640, fieldSizing: 'content' },
    ...{ padding: 12, border: '1px solid var(--line)', borderRadius: 8, resize: 'none' },
    ...{ background: 'transparent', color: 'var(--text)', font: 'inherit', lineHeight: 1.5 },
  },
  state: { minHeight: '1.5em', color: 'var(--muted)', fontSize: 12 },
}
