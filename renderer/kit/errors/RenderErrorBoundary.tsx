/** Keeps a fault in one region of a page to that region. */
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { flushRecords } from '#renderer/foundation/kept/records.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import styles from './errors.module.css'
import { componentTrail, describeRenderError } from './renderErrorTexts.ts'
import { restingCreature } from './restingCreature.ts'

interface FailureProps {
  /** The region, for the log. */
  name?: string
  /** A card in the place of a region; else a whole screen. */
  compact?: boolean
  /** Which part of the window the failure takes up: the creature keeps clear of it. */
  claim?: 'center' | 'side'
  title?: string
}

export interface RenderErrorBoundaryProps extends FailureProps {
  /** What the region shows. When it changes, a failed region is drawn anew. */
  resetKey?: unknown
  /** In place of the card; null shows nothing. */
  fallback?: ReactNode
  children?: ReactNode
}

export class RenderErrorBoundary extends Component<RenderErrorBoundaryProps, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    const name = this.props.name ?? 'renderer'
    console.error(`[ridavuz] ${name} failed to render: ${describeRenderError(error)}${componentTrail(componentStack)}`)
  }

  override componentDidUpdate(before: RenderErrorBoundaryProps, { failed }: { failed: boolean }) {
    if (failed && this.state.failed && !Object.is(before.resetKey, this.props.resetKey)) this.retry()
  }

  retry = () => this.setState({ failed: false })

  override render() {
    const { children, fallback, resetKey: _, ...failure } = this.props
    if (!this.state.failed) return children
    return 'fallback' in this.props ? fallback : <Failure {...failure} onRetry={this.retry} />
  }
}

/** The rest of the window may be in use: what is being written there comes back. */
async function reload() {
  await flushRecords()
  location.reload()
}

function Failure({ name, compact = false, claim, title, onRetry }: FailureProps & { onRetry(): void }) {
  useLocale()
  const Heading = compact ? 'h2' : 'h1'
  return (
    <div
      role="alert"
      data-render-failed=""
      data-render-name={name}
      data-vuzez-center={claim === 'center' ? '' : undefined}
      data-vuzez-side={claim === 'side' ? '' : undefined}
      className={joinClasses(styles.failure, compact ? styles.card : styles.screen)}
    >
      <div className={styles.body}>
        <restingCreature.Draw size={compact ? 56 : 88} />
        <Heading>{title ?? translate(compact ? 'settings.page_problem' : 'diagnostics.app_problem')}</Heading>
        <p>{translate('diagnostics.app_problem_detail')}</p>
      </div>
      <div className={styles.actions}>
        <Button variant="primary" data-render-retry="" autoFocus={!compact} onClick={onRetry}>
          {translate('action.try_again')}
        </Button>
        <Button variant="ghost" data-render-reload="" onClick={() => void reload()}>
          {translate('diagnostics.reload')}
        </Button>
      </div>
    </div>
  )
}
