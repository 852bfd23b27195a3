/** The document that chooses a folder, a file, or the name of a new one. */
import type { ChooserHears, ChooserSays, ChooserState, FolderView, ShownChooser } from '#core/drawn/messages.ts'
import { keyEventMatches } from '#core/keys/press.ts'
import { goRound, icon, make } from './dom.ts'
import { createEntryList } from './entryList.ts'
import { connect, wear } from './wire.ts'

const mac = navigator.userAgent.includes('Mac')
const say = connect<ChooserHears, ChooserSays>(hear)
/**
 * Undefined until the first `show` message. The other kinds go through `?.`, so one that comes
 * earlier is dropped without an error.
 */
let page: ReturnType<typeof show> | undefined

function hear(message: ChooserHears) {
  if (message.kind === 'show') page = show(message.shown)
  else if (message.kind === 'folder') page?.open(message.folder, message.picked)
  else if (message.kind === 'problem') page?.problem(message.about, message.text)
  else page?.askReplace(message.name)
}

/**
 * Builds the page anew and hands back the functions that `hear` calls later. `folder` stays null
 * until the first `folder` message: navigation sends a request, and the view changes when the
 * answer reaches the returned `open`.
 */
function show({ look, choosing, several, words, places, kinds, hidden, create, name }: ShownChooser) {
  wear(look)
  let folder: FolderView | null = null

  // Read from the controls at the moment of each message, so there is no second copy to keep in
  // step. An empty select has the index -1, which becomes 0.
  const state = (): ChooserState => ({
    folder: folder?.path ?? '',
    hidden: hiddenToggle.getAttribute('aria-pressed') === 'true',
    fileKind: Math.max(0, kindField.selectedIndex),
  })
  // Asks for a folder but changes nothing that is shown. The busy mark goes away in `list.show`
  // when the folder comes, or in `problem` when it doesn't.
  const open = (path: string) => {
    list.element.setAttribute('aria-busy', 'true')
    say({ kind: 'open', path, state: state() })
  }
  const accept = (replace = false) => {
    // Enter, a double click and the shortcut get here without the button, so its disabled state
    // has to be checked again.
    if (acceptButton.disabled) return
    // When a folder is chosen with no entry picked, the list of names is empty, and
    // `state().folder` says which one is meant.
    const names = choosing === 'save' ? [nameField.value] : list.picked().map((entry) => entry.name)
    say({ kind: 'choose', names, state: state(), replace })
  }

  // The parts, from top to bottom.
  const tool = (drawing: 'up' | 'new_folder' | 'hidden', label: string, run: () => void) =>
    make(
      'button',
      { class: 'icon-button', type: 'button', 'aria-label': label, title: label, onclick: run },
      icon(drawing),
    )
  const up = tool('up', words.up, () => folder?.parent && open(folder.parent))
  const hiddenToggle = tool('hidden', words.hidden, toggleHidden)
  hiddenToggle.setAttribute('aria-pressed', String(hidden))
  const pathField = make('input', {
    type: 'text',
    'aria-label': words.path,
    'aria-describedby': 'status',
    spellcheck: 'false',
    autocomplete: 'off',
    dir: 'ltr',
  })
  // Made in every mode but placed in the header for saving alone, so `told` and `problem` can use
  // it without asking for the mode.
  const nameField = make('input', {
    type: 'text',
    id: 'name',
    'aria-describedby': 'status',
    spellcheck: 'false',
    autocomplete: 'off',
    oninput: told,
  })
  // Setting the value from code fires no `input` event. That matters here: `told` reads `list` and
  // `acceptButton`, which don't exist yet.
  nameField.value = name
  const header = make(
    'header',
    {},
    choosing === 'save' && make('label', { for: 'name' }, words.name),
    choosing === 'save' && make('span', { class: 'input' }, nameField),
    make(
      'div',
      { class: 'tools' },
      up,
      make('span', { class: 'input' }, icon('folder'), pathField),
      create && tool('new_folder', words.new_folder, () => list.askName(words.new_folder)),
      hiddenToggle,
    ),
  )

  const placeButtons = places.map((place) =>
    make(
      'button',
      { class: 'place', type: 'button', 'data-ring': 'inside', title: place.path, onclick: () => open(place.path) },
      icon(place.icon),
      make('span', { class: 'cut' }, place.name),
    ),
  )
  const nav = make('nav', { class: 'scroll', 'aria-label': words.places }, ...placeButtons)

  const list = createEntryList({
    words,
    several,
    picked: told,
    activate(entry) {
      if (entry.folder) open(entry.path)
      else accept()
    },
    // Goes through the button, because a disabled one ignores `click()`. So the keys stop where a
    // folder has no parent.
    up: () => up.click(),
    create: (text) => say({ kind: 'create', name: text, state: state() }),
  })

  // Entries are not filtered here. The same folder is asked for again, with the new kind in its
  // state.
  const kindField = make('select', { 'aria-label': words.kind, onchange: () => folder && open(folder.path) })
  for (const kind of kinds) kindField.append(make('option', {}, kind))
  const status = make('p', { id: 'status', class: 'status', role: 'status' })
  const acceptButton = make(
    'button',
    { class: 'button', type: 'button', 'data-variant': 'primary', onclick: () => accept() },
    words.accept,
  )
  const footer = make(
    'footer',
    {},
    status,
    kinds.length > 1 && make('span', { class: 'input' }, kindField),
    make(
      'button',
      { class: 'button', type: 'button', 'data-variant': 'glass', onclick: () => say({ kind: 'cancel' }) },
      words.cancel,
    ),
    acceptButton,
  )
  document.body.replaceChildren(make('main', { class: 'chooser' }, header, nav, list.element, footer))

  function toggleHidden() {
    // Has to change before `open`, which reads the new value back through `state()`.
    hiddenToggle.setAttribute('aria-pressed', String(!state().hidden))
    if (folder) open(folder.path)
  }

  /** The line at the bottom says what the button will take, or what went wrong. */
  function told() {
    // Each new pick, typed name or listing wipes the marks and the text of an earlier problem.
    for (const field of [pathField, nameField]) field.removeAttribute('aria-invalid')
    const [picked] = list.picked()
    // A picked file lends its name to the new one, but not while the person is typing in the
    // field: a listing that arrives then also ends up here and would overwrite the text.
    if (choosing === 'save' && picked && !picked.folder && document.activeElement !== nameField)
      nameField.value = picked.name
    const taken = choosing === 'folder' ? (picked ?? folder) : null
    delete status.dataset.problem
    status.replaceChildren(...(taken ? [icon('folder'), make('span', { class: 'cut', dir: 'auto' }, taken.name)] : []))
    // Saving needs a name that is more than spaces, choosing a folder needs one that has been
    // loaded, and choosing a file needs a picked entry.
    acceptButton.disabled = choosing === 'save' ? !nameField.value.trim() : !(choosing === 'folder' ? folder : picked)
  }

  function problem(about: 'path' | 'name' | 'new_folder', text: string) {
    // No new listing follows a failure, so the busy mark must go here. The entries shown before
    // stay as they are.
    list.element.removeAttribute('aria-busy')
    if (about === 'new_folder') list.refuseName()
    else {
      // The field is marked if the focus is in it. A folder opened from the list or a place can
      // fail as well, and then the text in the path field isn't what was wrong.
      const field = about === 'name' ? nameField : pathField
      if (field === document.activeElement) field.setAttribute('aria-invalid', 'true')
    }
    status.dataset.problem = ''
    status.replaceChildren(icon('error'), make('span', {}, text))
  }

  pathField.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    // What is shown already has been read: the second Enter takes it.
    if (pathField.value === folder?.path) accept()
    else open(pathField.value)
  })
  nameField.addEventListener('keydown', (event) => {
    // Enter that ends the composition of a character belongs to the input method and must not
    // accept the name.
    if (event.key !== 'Enter' || event.isComposing) return
    // Also keeps the handler of the document out, which skips prevented events. Without it
    // Mod+Enter in this field would accept twice.
    event.preventDefault()
    accept()
  })
  // Set as a property, so a second `show` replaces the handler instead of adding another one.
  document.onkeydown = (event) => {
    // Keys that a field or the list has used arrive here as prevented. So Escape in the field for
    // a new folder closes that row and doesn't cancel the chooser.
    if (event.defaultPrevented || event.isComposing) return
    if (event.key === 'Escape') say({ kind: 'cancel' })
    else if (keyEventMatches('Mod+L', event, mac)) pathField.select()
    else if (keyEventMatches(mac ? 'Shift+Mod+.' : 'Mod+H', event, mac)) toggleHidden()
    else if (keyEventMatches('Alt+Up', event, mac) || keyEventMatches('Mod+Up', event, mac)) up.click()
    else if (keyEventMatches('Mod+Enter', event, mac)) accept()
    else return goRound(event)
    event.preventDefault()
  }

  // Asked after a `choose` whose name is taken; the danger button sends the same choice again with
  // `replace` set. The name is put in by a function because a plain string would have patterns
  // such as `$&` expanded. Cancel has the focus at first, so a hasty Enter replaces nothing.
  function askReplace(file: string) {
    const dialog = make(
      'dialog',
      { class: 'dialog', role: 'alertdialog', 'aria-labelledby': 'replace', onclose: () => dialog.remove() },
      make(
        'h2',
        { id: 'replace' },
        words.replace_question.replace('{name}', () => file),
      ),
      make('p', {}, words.replace_detail),
      make(
        'footer',
        {},
        make(
          'button',
          { class: 'button', type: 'button', 'data-variant': 'glass', autofocus: true, onclick: () => dialog.close() },
          words.cancel,
        ),
        make(
          'button',
          { class: 'button', type: 'button', 'data-variant': 'danger', onclick: () => accept(true) },
          words.replace,
        ),
      ),
    )
    dialog.addEventListener('keydown', (event) => {
      // Escape must close the dialog alone; further up it would cancel the whole chooser. As the
      // document then hears no Tab either, `goRound` is called here.
      event.stopPropagation()
      goRound(event)
    })
    document.body.append(dialog)
    dialog.showModal()
  }

  if (choosing === 'save') {
    // For `notes.txt` the last dot is at 5, so `notes` is selected. For `.profile` it is at 0, and
    // the whole name is selected.
    nameField.focus()
    // The ending stays when the person writes a new name at once.
    nameField.setSelectionRange(0, name.lastIndexOf('.') > 0 ? name.lastIndexOf('.') : name.length)
  }
  told()

  return {
    open(next: FolderView, picked: string | null) {
      // Kept before it is overwritten, to find the way back: from `/a/b` up to `/a`, the old
      // parent equals the new path, and `/a/b` is picked.
      const from = folder
      // Must be set before `list.show`, which calls `told` through its pick, and `told` reads this
      // folder.
      folder = next
      pathField.value = next.path
      up.disabled = !next.parent
      for (const [at, button] of placeButtons.entries()) {
        if (places[at]!.path === next.path) button.setAttribute('aria-current', 'true')
        else button.removeAttribute('aria-current')
      }
      // On the way up the folder that one comes from stands out.
      list.show(next, picked ?? (from && next.path === from.parent ? from.path : null))
      told()
      // The first listing alone takes the focus. Later ones leave it where it is, and when saving
      // it stays in the name field.
      if (!from && choosing !== 'save') list.focus()
    },
    problem,
    askReplace,
  }
}
