/*
 * Opens the dialogs in which a person picks files or folders, and serves the document shown in
 * them. Each public method fills a `Wish`, `choose` opens `chooser.html` for it, and `converse`
 * returns the function that hears what the document says. The document sends its state along with
 * each request to open, create or choose, so the host itself keeps only a counter of the newest
 * folder asked for. Paths leave through `dialog.answer`. An empty list means that nothing was
 * chosen, which the methods for a single path turn into null.
 */
import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { ChooserHears, ChooserSays, ChooserState, Choosing, ChooserWord } from '#core/drawn/messages.ts'
import type { Dialogs, FileKind, ShellWindow } from '#desktop/shell.ts'
import type { Words } from '#desktop/words/words.ts'
import {
  createFolder,
  findPlaces,
  isFolder,
  nearestFolder,
  type Problem,
  placeForFile,
  problemOf,
  readFolder,
  typedPath,
  withExtension,
} from './folders.ts'
import type { DrawnNeeds } from './needs.ts'
import type { OwnDialog, OwnDialogs } from './ownDialog.ts'

/**
 * One shape for all the choosers. `start` may name a file, or something that doesn't exist, and
 * `name` is filled in only for saving.
 */
interface Wish {
  choosing: Choosing
  several?: boolean
  title?: string
  start?: string
  create: boolean
  hidden: boolean
  kinds: FileKind[]
  name: string
}

const size = { width: 720, height: 500 }

type Needs = Pick<DrawnNeeds, 'system' | 'home' | 'user'>

export function createChoosers(ask: OwnDialogs, needs: Needs): Omit<Dialogs, 'message'> {
  const choose = (on: ShellWindow | null, wish: Wish) =>
    ask<string[]>(on, {
      document: 'chooser.html',
      title: (words) => wish.title ?? words[titles[wish.choosing]],
      size,
      closed: [],
      talk: (dialog) => {
        const talk = converse(dialog, wish, needs)
        return (said) => void talk(said as ChooserSays)
      },
    })

  // A chooser that is closed or given up answers with an empty list, which has no first entry, so
  // the caller gets null.
  const chooseOne = async (on: ShellWindow | null, wish: Wish) => (await choose(on, wish))[0] ?? null

  return {
    chooseFolder: (on, { title, start, create = false } = {}) =>
      chooseOne(on, { choosing: 'folder', title, start, create, hidden: false, kinds: [], name: '' }),
    chooseFile: (on, { title, start, hidden = false, kinds = [] } = {}) =>
      chooseOne(on, { choosing: 'file', title, start, create: false, hidden, kinds, name: '' }),
    chooseFiles: (on) =>
      choose(on, { choosing: 'file', several: true, create: false, hidden: false, kinds: [], name: '' }),
    // Only the last part of the proposed name is offered: `/tmp/export.json` becomes
    // `export.json`. The folder comes from `start` alone.
    save: (on, { title, name, start, kinds = [] }) =>
      chooseOne(on, { choosing: 'save', title, start, create: true, hidden: false, kinds, name: basename(name) }),
  }
}

/**
 * `as const` keeps these as literal keys, so that they can index `Words`.
 */
const titles = { folder: 'choose_folder', file: 'choose_file', save: 'save_file' } as const

/** The host's side of a chooser: reads the disk for the document, and judges what the person picks. */
function converse(dialog: OwnDialog<string[]>, wish: Wish, { system, home, user }: Needs) {
  const { look, words } = dialog
  const { choosing, kinds } = wish
  const send = (message: ChooserHears) => dialog.send(message)
  const problem = (about: 'path' | 'name' | 'new_folder', what: Problem) =>
    send({ kind: 'problem', about, text: words[what] })
  // Messages aren't awaited, so a slow reading can end after a later one. Each reading takes the
  // next number, and shows its result only while no higher one has been given out: once 2 has
  // begun, 1 stays silent.
  let newest = 0

  // Where folders are chosen, `files` is null. Else it is the kind at the index that the document
  // sent, and without kinds `kinds[0]` is undefined, which lists all files.
  const listing = ({ hidden, fileKind }: ChooserState) => ({
    hidden,
    files: choosing === 'folder' ? null : (kinds[fileKind] ?? ('all' as const)),
    locale: look.locale,
  })

  /** Shows a folder, unless the person has gone on to another one meanwhile. */
  async function show(path: string, state: ChooserState, picked: string | null = null) {
    const own = ++newest
    try {
      const folder = await readFolder(path, listing(state))
      if (own === newest) send({ kind: 'folder', folder, picked })
    } catch (error) {
      // A late error is about a folder that the person has already left.
      if (own === newest) problem('path', problemOf(error))
    }
  }

  async function begin() {
    const places = await findPlaces({ system, home, user }, words)
    // The document has sent no state yet, so this stands in for it when the first folder is read.
    const state = { folder: home, hidden: wish.hidden, fileKind: 0 }
    send({
      kind: 'show',
      shown: {
        look,
        choosing,
        several: wish.several ?? false,
        words: chooserWords(words, choosing),
        places,
        kinds: kinds.map(kindName),
        hidden: wish.hidden,
        create: wish.create,
        name: wish.name,
      },
    })
    // A file to start with is shown picked in its folder.
    const start = typedPath(wish.start ?? home, home, home)
    // For `/a/b.txt` the nearest folder is its parent `/a`, so the file is shown picked. For
    // `/a/gone/away`, with `gone` missing, it is `/a` as well, but the parent is `/a/gone`, so
    // nothing is picked.
    const folder = await nearestFolder(start, home)
    await show(folder, state, dirname(start) === folder ? start : null)
  }

  /** Follows what the person typed as a path: a folder opens, a file is taken where files are chosen. */
  async function open(text: string, state: ChooserState) {
    const path = typedPath(text, state.folder, home)
    // Taken before `stat`, so that a slow look at this path can't overtake a later request. `show`
    // then takes another number.
    const own = ++newest
    try {
      const found = await stat(path)
      if (own !== newest) return
      if (found.isDirectory()) await show(path, state)
      else if (choosing === 'file') await takeFiles([path])
      else problem('path', 'not_a_folder')
    } catch (error) {
      if (own === newest) problem('path', problemOf(error))
    }
  }

  // All or nothing: the first file that can't be read throws before the answer is given, and the
  // caller's `catch` shows the problem.
  async function takeFiles(paths: string[]) {
    for (const path of paths) await access(path, constants.R_OK)
    dialog.answer(paths)
  }

  async function create(name: string, state: ChooserState) {
    const made = await createFolder(state.folder, name)
    // Reading the folder again brings in the new one, which is shown picked.
    if ('path' in made) await show(state.folder, state, made.path)
    else problem('new_folder', made.problem)
  }

  async function save(name: string, state: ChooserState, replace: boolean) {
    const typed = typedPath(name, state.folder, home)
    // A name that leads to a folder opens it. This comes before the ending is added, or `src`
    // would be looked for as `src.json`.
    if (await isFolder(typed)) return show(typed, state)
    const path = withExtension(typed, kinds[state.fileKind])
    // Gives `folder`, `free`, `file` or else a problem, which the last branch shows. An existing
    // file is answered only with `replace`; without it the document is told to ask.
    const found = await placeForFile(path)
    if (found === 'folder') problem('name', 'exists')
    else if (found === 'free' || (found === 'file' && replace)) dialog.answer([path])
    else if (found === 'file') send({ kind: 'ask_replace', name: basename(path) })
    else problem('name', found)
  }

  async function pick(names: string[], state: ChooserState) {
    // Without a name this is the shown folder itself, since joining an empty name adds nothing.
    // Where folders are chosen it becomes the answer; elsewhere it is just shown again.
    const path = join(state.folder, names[0] ?? '')
    try {
      // Only files can be picked together.
      if (names.length > 1) return await takeFiles(names.map((name) => join(state.folder, name)))
      // `stat` follows links, so a link to a folder counts as a folder.
      const folder = (await stat(path)).isDirectory()
      // Whoever is given a folder must be able to read it.
      if (folder && choosing === 'folder') await readFolder(path, listing(state))
      if (folder && choosing === 'folder') dialog.answer([path])
      else if (folder) await show(path, state)
      else if (choosing === 'file') await takeFiles([path])
      else problem('path', 'not_a_folder')
    } catch (error) {
      problem('path', problemOf(error))
    }
  }

  return (said: ChooserSays): void | Promise<void> => {
    if (said.kind === 'ready') return begin()
    if (said.kind === 'open') return open(said.path, said.state)
    if (said.kind === 'create') return create(said.name, said.state)
    if (said.kind === 'choose')
      return choosing === 'save' ? save(said.names[0] ?? '', said.state, said.replace) : pick(said.names, said.state)
    // Any other message gives up the choice.
    dialog.answer([])
  }
}

/** "Pictures (*.png, *.jpg)" */
const kindName = ({ name, extensions }: FileKind) =>
  `${name} (${extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`)).join(', ')})`

const chooserWords = (words: Words, choosing: Choosing): Record<ChooserWord, string> => ({
  accept: choosing === 'save' ? words.save : words.open,
  cancel: words.cancel,
  create: words.create,
  empty: choosing === 'folder' ? words.no_folders : words.no_files,
  hidden: words.hidden,
  kind: words.kind,
  more: words.more,
  name: words.name,
  new_folder: words.new_folder,
  path: words.path,
  places: words.places,
  replace: words.replace,
  replace_detail: words.replace_detail,
  replace_question: words.replace_question,
  up: words.up,
})
