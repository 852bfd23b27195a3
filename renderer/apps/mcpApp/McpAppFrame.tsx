/** The page that a tool of another program brings along, in its frame: under the call, or beside the conversation. */
import { type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { callMcpTool } from '#renderer/apps/connectors/calls.ts'
import { useLook } from '#renderer/apps/frame/useLook.ts'
import { LinkConfirm } from '#renderer/content/links/LinkConfirm.tsx'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ForeignFrame, type ForeignFrameHandle } from '#renderer/kit/foreign/ForeignFrame.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { mcpAppScopeKey, type WorkPaneAppFrame } from '#renderer/shell/stores/workPane.ts'
import type { McpAppCall } from '#renderer/transcript/tools/slots.ts'
import type { McpAppPlacement } from './hostContext.ts'
import styles from './mcpApp.module.css'
import { createMcpAppSession, FIRST_HEIGHT, type McpAppSession } from './session.ts'
import { type AppPage, useAppPage } from './useAppPage.ts'

export interface McpAppFrameProps extends McpAppCall {
  binding: WorkPaneAppFrame['binding']
  /**
   * Inline, the stage takes its height from the session's store; in a panel no height is set here.
   */
  displayMode: McpAppPlacement
  onPin?: (() => void) | undefined
  /**
   * With a session running, this is handed to session.close, so the app can put its things away
   * first. Without one it is called at once.
   */
  onClose?(): void
}

/** Another app, folder or Engine begins anew. */
export function McpAppFrame(props: McpAppFrameProps): ReactNode {
  const { server, resourceUri } = props.binding
  // Read from the host's state, so a change of scope renders this again and reaches the key below.
  const scopeKey = useHost(({ state }) => mcpAppScopeKey(state))
  // A changed key makes React drop the old AppFrame with its page, session and frame, instead of
  // passing new props to them. The JSON array keeps the three parts apart, so that a character
  // within one can't make two different triples look alike.
  return <AppFrame key={JSON.stringify([scopeKey, server, resourceUri])} {...props} />
}

function AppFrame({ binding, displayMode, onPin, onClose, ...call }: McpAppFrameProps) {
  // Called only for the new render when the language changes; its value isn't needed, as translate
  // takes no locale here.
  useLocale()
  const { title } = binding
  const { page, fail, reload } = useAppPage(binding)
  // Stays null until the page has a document, so the header must do without a session: it then
  // draws a plain dot and closes directly.
  const session = useSession(page, displayMode, binding.server, call)
  // State and not a ref: setting the element renders again, and Running then gets it as the anchor
  // for the question about a link.
  const [bar, setBar] = useState<HTMLElement | null>(null)
  return (
    <section
      aria-label={title}
      data-mcp-app={displayMode}
      className={joinClasses(displayMode === 'inline' && !page?.isPlain && 'card', styles.app)}
    >
      <header ref={setBar} className={styles.bar}>
        {session ? <ReadyDot session={session} /> : <i className={styles.dot} />}
        <span className="cut">{title}</span>
        {onPin && (
          <Button variant="ghost" data-size="compact" onClick={onPin}>
            {translate('pane.panel')}
          </Button>
        )}
        {onClose && (
          <IconButton
            label={translate('action.close')}
            icon={<CloseIcon />}
            onClick={() => (session ? session.close(onClose) : onClose())}
          />
        )}
      </header>
      {!page && <Waiting displayMode={displayMode} />}
      {page?.problem && (
        <Notice
          announce={false}
          className={styles.problem}
          action={{ label: translate('action.try_again'), onPress: reload }}
        >
          {page.problem}
        </Notice>
      )}
      {session && <Running key={page!.id} {...{ session, title, displayMode, bar }} onLeave={fail} />}
    </section>
  )
}

/** As high as what will stand there, or the conversation would jump. */
const Waiting = ({ displayMode }: Pick<McpAppFrameProps, 'displayMode'>) => (
  <div role="status" className={styles.waiting} style={displayMode === 'inline' ? { height: FIRST_HEIGHT } : undefined}>
    <span className={classes.unseen}>{translate('composer.menu_loading')}</span>
    <Skeleton shape="text" lines={3} />
  </div>
)

/**
 * A component of its own, because useStore needs a session and a hook can't be called
 * conditionally. It also keeps a change of isReady from rendering the whole frame again.
 */
const ReadyDot = ({ session }: { session: McpAppSession }) => (
  <i data-ready={useStore(session.store, ({ isReady }) => isReady) ? '' : undefined} className={styles.dot} />
)

/** Null while there is nothing to run. */
function useSession(
  page: AppPage | null,
  placement: McpAppPlacement,
  server: string,
  { toolInput, toolResult, cancelled }: McpAppCall,
): McpAppSession | null {
  // Two separate selections, so that only another api or another workspace gives the session below
  // a reason to be made anew.
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace)
  // A session belongs to one page, placement, server and workspace; a change of any of them makes
  // another. The check is for undefined, so an empty document still gets a session.
  const session = useMemo(() => {
    if (page?.document === undefined) return null
    // The server is fixed here. An app names only the tool and its arguments, and so can't reach
    // the tools of another server through this call.
    const callTool = (tool: string, given: Record<string, unknown>) => callMcpTool(api, server, tool, given, workspace)
    return createMcpAppSession({ document: page.document, placement, callTool })
  }, [page, placement, api, server, workspace])

  // The three values are listed one by one because the object around them is new on each render.
  // The session is listed too, so that one which replaces another also hears of the call as it
  // stands.
  useEffect(() => session?.follow({ toolInput, toolResult, cancelled }), [session, toolInput, toolResult, cancelled])
  const look = useLook()
  // biome-ignore lint/correctness/useExhaustiveDependencies: another look is the reason to tell
  useEffect(() => session?.tellLook(), [session, look])
  return session
}

interface RunningProps {
  session: McpAppSession
  title: string
  displayMode: McpAppPlacement
  /** What it asks the person stands below. */
  bar: HTMLElement | null
  onLeave(): void
}

/**
 * Its caller keys it by the page's id, so a page with another id gets a new frame as well as a new
 * session.
 */
function Running({ session, title, displayMode, bar, onLeave }: RunningProps) {
  const frame = useRef<ForeignFrameHandle>(null)
  // Without a selector this renders again on every change of the store, which is wanted for the
  // height and the link.
  const { height, link } = useStore(session.store)
  // It ends before the frame itself goes, or the app couldn't hear of it.
  useLayoutEffect(() => session.begin((message) => frame.current?.send(message)), [session])
  return (
    <div className={styles.stage} style={displayMode === 'inline' ? { height } : undefined}>
      <ForeignFrame
        ref={frame}
        title={title}
        shows={{ host: '/mcp-app-host.html' }}
        onMessage={session.hear}
        onLeave={onLeave}
      />
      {link !== null && <LinkConfirm unasked open href={link} onOpenChange={session.forgetLink} anchor={bar} />}
    </div>
  )
}
