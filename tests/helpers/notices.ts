/** What the system is asked to tell the person, and their clicks on it. */
import type { Application } from './application.ts'

type Told = { id: string; text: string; isOpen: boolean }

declare const chrome: {
  tabs: { query(which: { audible: boolean }): Promise<unknown[]> }
  notifications: {
    create(id: string, shown: { title: string; message: string }): Promise<string>
    clear(id: string): Promise<boolean>
    onClicked: { dispatch(id: string): void }
  }
}

/** From now on. */
export async function hearNotices({ context }: Application) {
  const worker = context.serviceWorkers()[0]!
  await worker.evaluate(() => {
    const { notifications } = chrome
    // Bound before they are replaced, so that the wrappers below reach the real ones and don't
    // call themselves.
    const [create, clear] = [notifications.create.bind(notifications), notifications.clear.bind(notifications)]
    const told: Told[] = []
    // Kept on the worker's global object, because each evaluate runs its function there without
    // the variables of an earlier one.
    Object.assign(globalThis, { told })
    notifications.create = (id, shown) => {
      told.push({ id, text: `${shown.title}: ${shown.message}`, isOpen: true })
      return create(id, shown)
    }
    notifications.clear = (id) => {
      // Clearing marks a notice as closed but keeps it in the list. One id can stand there several
      // times, as every create appends.
      for (const one of told) if (one.id === id) one.isOpen = false
      return clear(id)
    }
  })
  return {
    told: () => worker.evaluate(() => (globalThis as unknown as { told: Told[] }).told),
    /** Whether any page can be heard. */
    isLoud: () => worker.evaluate(async () => (await chrome.tabs.query({ audible: true })).length > 0),
    // The id goes along as an argument: the function runs in the worker, where the test's
    // variables don't exist.
    click: (id: string) => worker.evaluate((id) => chrome.notifications.onClicked.dispatch(id), id),
  }
}
