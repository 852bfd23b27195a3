/** Instructions that the model reads when it needs them, and the person can call by name. */
import {
  amount,
  flagOrFalse,
  flagOrTrue,
  lenient,
  listOfWords,
  orAbsent,
  orElse,
  orNull,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const SkillRecord = record(() => ({
  name: someWords,
  description: wordsOrEmpty,
  path: wordsOrNull,
  /** "reviewed-plugin-snapshot:" and a name for one that a plugin brings. */
  source: orElse(words, 'native'),
  plugin_id: wordsOrNull,
  enabled: flagOrTrue,
  is_bundled: flagOrFalse,
  invocation: orElse(words, 'model+user'),
}))
export type SkillRecord = z.infer<typeof SkillRecord>

const SkillDigest = record(() => ({ state: orElse(words, 'unknown'), value: wordsOrNull }))

/** What lies behind a skill: where it comes from, and whether it is still what the person has seen. */
export const SkillAudit = record(() => ({
  name: words,
  safe_display_path: wordsOrEmpty,
  source_kind: wordsOrEmpty,
  scope: orElse(words, 'other'),
  digest: orElse(SkillDigest, { state: 'unknown', value: null }),
  trust: orElse(words, 'unknown'),
  integrity: orElse(words, 'unknown'),
  available_actions: listOfWords,
  warnings: listOfWords,
}))
export type SkillAudit = z.infer<typeof SkillAudit>

/** The digest is that of what the person saw: a skill that is another by now is left alone. */
const seen = () => ({ scope: z.enum(['project', 'global']).optional(), expected_digest: words.optional() })
const Seen = late(() => z.object(seen()))

/** A file or text that goes with every request, and what it costs. */
export const StandingItem = record(() => ({
  path: words,
  /** 'kept', 'trimmed' or 'skipped' */
  action: words,
  /** 'project', 'user' or another word */
  scope: orElse(words, 'other'),
  origin: orElse(words, 'rules'),
  tokens_kept: orElse(amount, 0),
  /** What it was cut or left out for. */
  limit: wordsOrNull,
}))
export type StandingItem = z.infer<typeof StandingItem>

export const skillLines = {
  'GET /v1/skills': {
    answer: record(() => ({
      /** The person's own. */
      directory: wordsOrEmpty,
      directories: listOfWords,
      warnings: listOfWords,
      skills: orElse(lenient(SkillRecord), []),
    })),
  },
  'POST /v1/skills/install': {
    body: late(() => z.object({ source: words, scope: z.enum(['global', 'project']) })),
    answer: record(() => ({ name: words })),
  },
  'GET /v1/skills/{name}': { answer: record(() => ({ body: words })) },
  'GET /v1/skills/{name}/audit': { answer: record(() => ({ skills: z.array(SkillAudit) })) },
  'POST /v1/skills/{name}': { body: late(() => z.object({ enabled: z.boolean() })), answer: record(() => ({})) },
  'POST /v1/skills/{name}/trust': { body: Seen, answer: record(() => ({})) },
  'POST /v1/skills/{name}/update': { body: Seen, answer: record(() => ({})) },
  'DELETE /v1/skills/{name}': {
    query: { scope: words.nullish(), expected_digest: words.nullish() },
    answer: record(() => ({})),
  },
} satisfies Lines

const tokens = orElse(amount.transform(Math.round), 0)

const Rule = late(() =>
  record(() => ({
    path: words,
    scope: orElse(words, 'other'),
    tokens: orAbsent(amount),
    tokens_kept: orAbsent(amount),
    /** As that of a `StandingItem`, or 'untrusted': left out as long as the person doesn't trust the folder. */
    action: orElse(words, 'kept'),
  })).transform(({ tokens, tokens_kept, ...rule }) => ({ ...rule, tokens: Math.round(tokens ?? tokens_kept ?? 0) })),
)

/** What agents are told of a folder and its tools before anybody says a word, and how much room that takes. */
export const Customizations = record(() => ({
  rules: record(() => ({
    tokens,
    budget_tokens: tokens,
    /** They were too long, and none goes along. */
    refused: flagOrFalse,
    items: orElse(lenient(Rule), []),
  })),
  skills: orNull(
    record(() => ({
      tokens,
      budget_tokens: tokens,
      /** How many had no room, and of how many only the beginning had. */
      excluded: tokens,
      shortened: tokens,
      items: orElse(
        lenient(
          record(() => ({
            name: words,
            /** 'project', 'plugin', 'built_in' or 'global' */
            scope: orElse(words, 'global'),
            plugin: wordsOrNull,
            description: wordsOrEmpty,
            tokens,
            state: orElse(words, 'kept'),
          })),
        ),
        [],
      ),
    })),
  ),
  agents: orNull(
    record(() => ({
      tokens,
      items: orElse(lenient(record(() => ({ name: words, scope: orElse(words, 'global'), tokens }))), []),
    })),
  ),
  mcp_tools: orNull(
    record(() => ({
      tokens,
      items: orElse(lenient(record(() => ({ server: words, tool_count: tokens, tokens }))), []),
    })),
  ),
  /** What else goes along. */
  not_measured: orElse(lenient(words), []),
}))
export type Customizations = z.infer<typeof Customizations>

export const standingLines = {
  /** Of any folder; without one, of that in which the conversation works. */
  'GET /v1/workspace/customizations': {
    query: { workspace: words.nullish(), thread_id: words.nullish() },
    answer: Customizations,
  },
  'GET /v1/threads/{id}/context/standing': {
    answer: record(() => ({
      items: lenient(StandingItem),
      delivery: orNull(record(() => ({ cap_bytes: orNull(z.number()), delivered: orNull(z.number()) }))),
      /** Kinds of things that go along too. */
      not_measured: orElse(lenient(words), []),
      estimated: flagOrTrue,
      items_omitted: orElse(z.number(), 0),
    })),
  },
} satisfies Lines
