/*
 * Lists the actions for environments: open the sheet, start a guided setup, test a setup, open the
 * place. The guided one first turns its argument into a list of repositories and shows the usage
 * instead when that fails.
 */
import { isRepository } from '#core/records/environments.ts'
import { getPlacesSnapshot } from '#renderer/foundation/cloud/stores.ts'
import { readRepository } from '#renderer/places/environments/editor/form.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { EnvironmentsSheetSlot, PlacesSlot } from '#renderer/shell/slots.ts'
import { openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'

const onSheet = { on: ['app'], group: 0, opens: EnvironmentsSheetSlot } as const
/**
 * The first environment that can be tested, or undefined, also while the cloud list isn't there.
 */
const testable = () => getPlacesSnapshot().cloud?.find(({ canTest }) => canTest)

/** "owner/name@branch", several with blanks between them. Null for anything else. */
export function readGuidedList(argument: string) {
  // The filter drops the empty texts that outer blanks leave, so a blank argument gives an empty
  // list and in the end null.
  const texts = argument.split(/\s+/).filter(Boolean)
  const list = texts.map(readRepository)
  // At most one "@" is let through, with text on both sides: "o/a@" fails.
  const isWhole = texts.every((text) => /^[^@]+(@[^@]+)?$/.test(text)) && list.every(({ repo }) => isRepository(repo))
  // Compared without case or branch, so "O/App o/app@dev" leaves one name for two entries and is
  // turned down.
  const names = new Set(list.map(({ repo }) => repo.toLowerCase()))
  return list.length > 0 && isWhole && names.size === list.length ? list : null
}

export const environmentActions: readonly Action<'app'>[] = [
  {
    ...onSheet,
    id: 'environments.open',
    label: 'environments.action.open',
    slash: ['remote-env'],
    run: () => openEnvironmentsSheet(),
  },
  {
    ...onSheet,
    id: 'environments.guided_setup',
    label: 'setup.guide.action',
    slash: ['setup-linux'],
    hostSlash: true,
    run({ s }, _, argument = '') {
      const guided = readGuidedList(argument)
      if (guided) openEnvironmentsSheet('new', { guided })
      else s.toast(s.says('setup.guide.usage'))
    },
  },
  {
    ...onSheet,
    id: 'environments.test_setup',
    label: 'environments.action.test_setup',
    when: () => testable() !== undefined,
    run() {
      // Looked up again, since the list may have changed after `when` was asked.
      const environment = testable()
      if (environment) openEnvironmentsSheet(`cloud:${environment.id}`, { test: true })
    },
  },
  {
    on: ['app'],
    id: 'environments.place',
    label: 'environments.title',
    group: 0,
    opens: PlacesSlot,
    run: () => openPlace({ kind: 'environments' }),
  },
]
