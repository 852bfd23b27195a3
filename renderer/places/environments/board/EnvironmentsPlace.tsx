/*
 * Makes a page around the board: the button for a new environment goes into the frame's actions,
 * while the lead line and the board make up the content.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { PlaceActions } from '#renderer/places/frame/PlaceFrame.tsx'
import styles from './board.module.css'
import { EnvironmentsBoard, NewEnvironmentButton } from './EnvironmentsBoard.tsx'

export function EnvironmentsPlace(): ReactNode {
  useLocale()
  return (
    <>
      <PlaceActions>
        <NewEnvironmentButton variant="primary" />
      </PlaceActions>
      <p className={styles.lead}>{translate('env.place_line')}</p>
      <EnvironmentsBoard />
    </>
  )
}
