/*
 * Holds the state behind an account's connectors and carries out what is asked of them. `load`
 * reads the list and shows it unless a newer load has begun; it runs at the start, on focus, when
 * connectors change and after a deed. `run` and `disconnect` pass through `during`, which admits
 * one at a time, and use the list read afterwards to judge how it went. What is open is kept as a
 * key, so `row` is found anew in each list.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { onConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import {
  type Asker,
  disconnectAccountConnector,
  findRow,
  isConfirmed,
  loadAccountConnectors,
  saveOrVerifyAccountConnector,
} from './connectorDeeds.ts'
import {
  type AccountConnectorList,
  type AccountConnectorRow,
  accountRowAction,
  accountRowKey,
  accountRowName,
} from './connectorRows.ts'
import { startAccountConnectorSignIn } from './connectorSignIn.ts'

/**
 * The connectors of an account, the one that is open, and what is done with it: one deed at a time. `returnTo`: the site to
 * which a service sends people back who have signed in there; null where there is none.
 */
export function useAccountConnectors(api: HostApi, accountId: string, returnTo: string | null) {
  const signsIn = returnTo !== null
  const toasts = useToastManager()
  const [list, setList] = useState<AccountConnectorList | null>(null)
  const [loading, setLoading] = useState(true)
  const [selected, select] = useState<string | null>(null)
  const [busy, setBusy] = useState(false)
  const [uncertain, setUncertain] = useState(false)
  const [begin] = useState(latest)
  // Beside the state `busy`, which changes only with the next render: two quick presses would both
  // find it false.
  const isBusy = useRef(false)
  const isHere = useIsHere()

  const load = useCallback(async () => {
    const isLatest = begin()
    setLoading(true)
    const next = await loadAccountConnectors(api, accountId)
    if (isLatest()) {
      // A platform that is away takes nothing off the screen.
      setList((now) => next ?? now)
      // A late answer leaves this to the load that overtook it.
      setLoading(false)
    }
    // Handed back even when it came too late for the screen, as a deed judges its outcome by it.
    return next
  }, [api, accountId, begin])

  useEffect(() => {
    void load()
    // Begins without loading, which makes an answer still on its way late.
    return () => void begin()
  }, [load, begin])

  // What an organization allows changes on other pages, and by other people.
  useEffect(() => {
    const look = () => void (isBusy.current || load())
    const ends = [listen(window, 'focus', look), onConnectorsChanged(look)]
    return () => ends.forEach((end) => void end())
  }, [load])

  /** Nothing else begins meanwhile. */
  async function during(deed: (asker: Asker) => Promise<void>) {
    if (isBusy.current) return
    isBusy.current = true
    setBusy(true)
    setUncertain(false)
    await deed({ api, accountId, isHere })
    isBusy.current = false
    setBusy(false)
  }

  const row = rowOf(list, selected) ?? null

  const run = (row: AccountConnectorRow) =>
    during(async (asker) => {
      // Asks the rules again at the moment of the press. Without a list or an action nothing is
      // sent.
      const action = list && accountRowAction(list, row, signsIn)
      if (!action) return
      // `returnTo!` relies on `sign-in` not being offered while `signsIn` is false.
      const url = action === 'sign-in' && (await startAccountConnectorSignIn(asker, row, returnTo!))
      const made = action === 'sign-in' ? null : await saveOrVerifyAccountConnector(asker, row, action)
      if (!isHere()) return
      if (url && !HOST_CAN.thisComputer) return location.assign(url)
      // A refusal becomes false here; thrown, it would keep `during` from setting `isBusy` back.
      const isOpened =
        url &&
        (await api.openExternal(url).then(
          () => true,
          () => false,
        ))
      const now = rowOf(await load(), accountRowKey(row))
      // An opened sign-in goes on elsewhere, so the list can't confirm it yet and it doesn't count
      // as uncertain. Anything else must show in the row that was just read.
      setUncertain(!isOpened && !isConfirmed(now, made))
    })

  const disconnect = (row: AccountConnectorRow) =>
    during(async (asker) => {
      const outcome = await disconnectAccountConnector(asker, row)
      if (!isHere()) return
      const next = await load()
      // Takes an answer, a list and the row's absence from it. A list that couldn't be read proves
      // nothing.
      const isGone = outcome !== null && next !== null && !findRow(next, row)
      // The connection can be gone from the list while the provider hasn't withdrawn its access.
      const isOpenThere = outcome?.providerRevocation === 'unsupported' || outcome?.providerRevocation === 'failed'
      toasts.add(
        isGone
          ? {
              title: translateLive('connectors.browse.disconnected', { name: accountRowName(row) }),
              ...(isOpenThere && { description: translateLive('account_connectors.provider_access') }),
            }
          : { title: translateLive('account_connectors.unconfirmed'), data: { tone: 'error' } },
      )
      // Otherwise it stays open, so that one can try again.
      if (isGone) select(null)
    })

  return {
    ...{ list, loading, row, busy, uncertain, signsIn, run, disconnect },
    refresh: () => void load(),
    /** Null closes it, unless something is being done with it. */
    open(next: AccountConnectorRow | null) {
      if (isBusy.current) return
      setUncertain(false)
      select(next && accountRowKey(next))
    },
  }
}

export type AccountConnectors = ReturnType<typeof useAccountConnectors>

const rowOf = (list: AccountConnectorList | null, key: string | null) =>
  list?.rows.find((row) => accountRowKey(row) === key)
