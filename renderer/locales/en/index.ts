/*
 * Merges the JSON files of this folder into one flat record of English texts and derives the types
 * of its keys from it. A new file takes two edits, an import and a spread; without the spread its
 * texts are neither in the record nor in the key types. The spreads run in order, so if two files
 * had the same key, the later one would win without an error from the compiler. File names don't
 * count for lookups: a text is found by the full key that stands in the JSON, and the names of the
 * imports serve this merge alone.
 */
import about from './about.json'
import account from './account.json'
import accountConnectors from './account_connectors.json'
import accountPlugins from './account_plugins.json'
import action from './action.json'
import actions from './actions.json'
import activity from './activity.json'
import agent from './agent.json'
import agents from './agents.json'
import approval from './approval.json'
import artifacts from './artifacts.json'
import autoReview from './auto_review.json'
import branchPill from './branch_pill.json'
import browser from './browser.json'
import card from './card.json'
import catalog from './catalog.json'
import changes from './changes.json'
import channelWork from './channel_work.json'
import chatbot from './chatbot.json'
import chromeTarget from './chrome_target.json'
import cloud from './cloud.json'
import cloudKey from './cloud_key.json'
import code from './code.json'
import command from './command.json'
import common from './common.json'
import composer from './composer.json'
import computerUse from './computer_use.json'
import connect from './connect.json'
import connectors from './connectors.json'
import content from './content.json'
import context from './context.json'
import conversation from './conversation.json'
import copy from './copy.json'
import crew from './crew.json'
import customize from './customize.json'
import day from './day.json'
import decision from './decision.json'
import deepLink from './deep_link.json'
import diagnostics from './diagnostics.json'
import duration from './duration.json'
import editor from './editor.json'
import empty from './empty.json'
import engine from './engine.json'
import env from './env.json'
import environment from './environment.json'
import environments from './environments.json'
import files from './files.json'
import fleet from './fleet.json'
import floating from './floating.json'
import folder from './folder.json'
import gallery from './gallery.json'
import general from './general.json'
import github from './github.json'
import glass from './glass.json'
import goal from './goal.json'
import groups from './groups.json'
import help from './help.json'
import hooks from './hooks.json'
import integrate from './integrate.json'
import invite from './invite.json'
import layout from './layout.json'
import list from './list.json'
import maintainer from './maintainer.json'
import markdown from './markdown.json'
import media from './media.json'
import mention from './mention.json'
import menu from './menu.json'
import mode from './mode.json'
import model from './model.json'
import models from './models.json'
import nav from './nav.json'
import needs from './needs.json'
import network from './network.json'
import notice from './notice.json'
import ocean from './ocean.json'
import openIn from './open_in.json'
import org from './org.json'
import ossels from './ossels.json'
import outcome from './outcome.json'
import overview from './overview.json'
import palette from './palette.json'
import pane from './pane.json'
import people from './people.json'
import permission from './permission.json'
import placement from './placement.json'
import plan from './plan.json'
import plans from './plans.json'
import plugins from './plugins.json'
import ports from './ports.json'
import presence from './presence.json'
import preview from './preview.json'
import privacy from './privacy.json'
import projects from './projects.json'
import provenance from './provenance.json'
import provider from './provider.json'
import publish from './publish.json'
import pulls from './pulls.json'
import question from './question.json'
import queue from './queue.json'
import receipts from './receipts.json'
import recovery from './recovery.json'
import registry from './registry.json'
import render from './render.json'
import reply from './reply.json'
import replyrow from './replyrow.json'
import review from './review.json'
import rewind from './rewind.json'
import role from './role.json'
import routines from './routines.json'
import sandbox from './sandbox.json'
import searchConsent from './search_consent.json'
import session from './session.json'
import sessions from './sessions.json'
import settings from './settings.json'
import setup from './setup.json'
import signin from './signin.json'
import simulator from './simulator.json'
import skills from './skills.json'
import slash from './slash.json'
import standingContext from './standing_context.json'
import starter from './starter.json'
import startup from './startup.json'
import state from './state.json'
import statusline from './statusline.json'
import step from './step.json'
import switcher from './switcher.json'
import tasks from './tasks.json'
import terminal from './terminal.json'
import timeline from './timeline.json'
import toast from './toast.json'
import tool from './tool.json'
import transcript from './transcript.json'
import tray from './tray.json'
import trust from './trust.json'
import ui from './ui.json'
import update from './update.json'
import usage from './usage.json'
import usageCard from './usage_card.json'
import vuzez from './vuzez.json'
import vuzezCard from './vuzez_card.json'
import web from './web.json'
import where from './where.json'
import work from './work.json'
import workers from './workers.json'
import workspace from './workspace.json'
import worktree from './worktree.json'
import yourVuzez from './your_vuzez.json'

/** Every English text, by key. Other languages have the same keys and fall back to these, text by text. */
export const english = {
  ...about,
  ...account,
  ...accountConnectors,
  ...accountPlugins,
  ...action,
  ...actions,
  ...activity,
  ...agent,
  ...agents,
  ...approval,
  ...artifacts,
  ...autoReview,
  ...branchPill,
  ...browser,
  ...card,
  ...catalog,
  ...changes,
  ...channelWork,
  ...chatbot,
  ...chromeTarget,
  ...cloud,
  ...cloudKey,
  ...code,
  ...command,
  ...common,
  ...composer,
  ...computerUse,
  ...connect,
  ...connectors,
  ...content,
  ...context,
  ...conversation,
  ...copy,
  ...crew,
  ...customize,
  ...day,
  ...decision,
  ...deepLink,
  ...diagnostics,
  ...duration,
  ...editor,
  ...empty,
  ...engine,
  ...env,
  ...environment,
  ...environments,
  ...files,
  ...fleet,
  ...floating,
  ...folder,
  ...gallery,
  ...general,
  ...github,
  ...glass,
  ...goal,
  ...groups,
  ...help,
  ...hooks,
  ...integrate,
  ...invite,
  ...layout,
  ...list,
  ...maintainer,
  ...markdown,
  ...media,
  ...mention,
  ...menu,
  ...mode,
  ...model,
  ...models,
  ...nav,
  ...needs,
  ...network,
  ...notice,
  ...ocean,
  ...openIn,
  ...org,
  ...ossels,
  ...outcome,
  ...overview,
  ...palette,
  ...pane,
  ...people,
  ...permission,
  ...placement,
  ...plan,
  ...plans,
  ...plugins,
  ...ports,
  ...presence,
  ...preview,
  ...privacy,
  ...projects,
  ...provenance,
  ...provider,
  ...publish,
  ...pulls,
  ...question,
  ...queue,
  ...receipts,
  ...recovery,
  ...registry,
  ...render,
  ...reply,
  ...replyrow,
  ...review,
  ...rewind,
  ...role,
  ...routines,
  ...sandbox,
  ...searchConsent,
  ...session,
  ...sessions,
  ...settings,
  ...setup,
  ...signin,
  ...simulator,
  ...skills,
  ...slash,
  ...standingContext,
  ...starter,
  ...startup,
  ...state,
  ...statusline,
  ...step,
  ...switcher,
  ...tasks,
  ...terminal,
  ...timeline,
  ...toast,
  ...tool,
  ...transcript,
  ...tray,
  ...trust,
  ...ui,
  ...update,
  ...usage,
  ...usageCard,
  ...vuzez,
  ...vuzezCard,
  ...web,
  ...where,
  ...work,
  ...workers,
  ...workspace,
  ...worktree,
  ...yourVuzez,
}

/** Whose English is another now than what was translated. The build writes them here. */
export const outdatedKeys: readonly string[] = []

/**
 * Taken from the object itself, so a key that no JSON file has is a type error wherever a
 * `TextKey` is expected, and removing a text shows up at its typed uses. This works as long as
 * `english` has no annotation: as a `Record<string, string>` its keys would widen to `string`, and
 * the check would be gone. The plural type below goes through this union key by key. A key that
 * ends in `.one` gives its beginning and any other gives `never`, which vanishes from the result,
 * so a text with just an `.other` form gets no plural key.
 */
export type TextKey = keyof typeof english
/** The first part of keys that differ by a count: `people.count` for `people.count.one` and `people.count.other`. */
export type PluralTextKey = TextKey extends infer Key ? (Key extends `${infer Base}.one` ? Base : never) : never
