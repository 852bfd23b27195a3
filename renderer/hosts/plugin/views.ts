/** The conversation and the folder as a plugin sees them. It can follow both, and change neither. */
import type { Surroundings } from './surroundings.ts'

const unavailable = (what: string) => new Error(`ctx.${what} is not available in this plugin host`)
/**
 * This makes a function that throws when it is called, so the view can be built and looked through
 * without an error.
 */
const refuse = (what: string) => (): never => {
  throw unavailable(what)
}
/**
 * A subscription that never tells anything, for the input whose snapshot stays empty.
 */
const idle = () => () => {}

/**
 * Nothing of the context is copied: every getter asks `now` again, so a view that a plugin has
 * kept shows the present state.
 */
export function createViews({ context: now, subscribe }: Pick<Surroundings, 'context' | 'subscribe'>) {
  // `current` must stay a getter. Spreading the result into another object would fix it at the
  // value of that moment.
  const conversationWith = <More extends object>(more: More) => ({
    get current() {
      return now().conversation
    },
    getSnapshot: () => now().conversation,
    subscribe,
    /** What the person writes is theirs alone. */
    input: {
      getSnapshot: () => '',
      subscribe: idle,
      insert: refuse('conversation.input.insert'),
      setText: refuse('conversation.input.setText'),
    },
    ...more,
  })
  const conversation = conversationWith({})
  const workspace = {
    get path() {
      return now().workspace.path
    },
    get name() {
      return now().workspace.name
    },
    getSnapshot: () => now().workspace,
    subscribe,
  }
  const workspaces = {
    get current() {
      return now().workspace
    },
    get list() {
      // A workspace without a path counts as none, so the list is empty or holds just the current
      // one.
      return now().workspace.path ? [now().workspace] : []
    },
    getSnapshot: () => now().workspace,
    subscribe,
  }
  // The list's snapshot is built from the context, so it goes through `once`: a new object on
  // every call would look like a change to whoever compares snapshots.
  const sessions = {
    list: { getSnapshot: once(now, ({ conversation }) => listOf(conversation)), subscribe },
    get current() {
      return now().conversation
    },
    get binding() {
      return now().conversation
    },
    get scope() {
      return now().workspace
    },
    // It rejects and doesn't throw at once, so a caller's `catch` on the promise hears of it.
    open: async () => Promise.reject(unavailable('sessions.open')),
    fork: async () => Promise.reject(unavailable('sessions.fork')),
  }
  return {
    ...{ conversation, session: conversation, uiSession: conversation, sessions },
    uiConversation: conversationWith({ events: { register: refuse('uiConversation.events.register') } }),
    ...{ workspace, workspaces, uiWorkspace: workspaces },
  }
}

/**
 * A conversation with the id "a" gives ids ["a"] and byId { a: it }; null gives both empty.
 */
const listOf = (one: { id: string } | null) => ({ ids: one ? [one.id] : [], byId: one ? { [one.id]: one } : {} })

/** The same object as long as it is made of the same: components follow it. */
export function once<Given, Made>(given: () => Given, make: (given: Given) => Made) {
  let last: { from: Given; made: Made } | null = null
  return () => {
    const from = given()
    // The comparison is by identity. It works because setContext puts a new object in place; one
    // changed in place would still give the old result.
    if (last?.from !== from) last = { from, made: make(from) }
    return last!.made
  }
}
