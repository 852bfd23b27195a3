/*
 * Draws the settings row that tells in one line how the cloud environments stand and opens their
 * place. The board's state comes in through a hook and `lineOf` turns it into the words, so the
 * row follows the board and keeps nothing itself. The button is drawn where the host has such a
 * place.
 */
import type { ReactNode } from 'react'
import { type EnvironmentsBoardState, useEnvironmentsBoard } from '#renderer/foundation/cloud/board.ts'
import { isPlaceAvailable } from '#renderer/foundation/page/host.ts'
import { navigateTo } from '#renderer/foundation/routes/navigation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

/**
 * The first obstacle that holds is the one told: being signed out hides being offline, and that
 * hides a gate.
 */
function lineOf({ signedIn, offline, gate, rows }: EnvironmentsBoardState): string | null {
  if (!signedIn) return translate('settings.cloud.signed_out')
  if (offline) return translate('env.unreachable')
  if (gate) return translate(`environments.gate.${gate}`)
  // Null rows give a null line, and the row is then drawn without a status. Rows that are there
  // but empty still get the line.
  return rows && translate('env.place_line')
}

/** How the person's environments are, and the way to them. */
export function CloudEnvironmentsRow(): ReactNode {
  const line = lineOf(useEnvironmentsBoard())
  return (
    <SettingRow
      id="cloud_environments"
      label={translate('environments.cloud_heading')}
      line={line && <span role="status">{line}</span>}
      control={
        isPlaceAvailable('environments') && (
          <Button onClick={() => navigateTo({ kind: 'place', place: { kind: 'environments' } })}>
            {translate('env.open_place')}
          </Button>
        )
      }
    />
  )
}
