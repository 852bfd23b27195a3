/** How to write a plugin. It comes with the program, and is read by the model like any other skill. */
export const pluginCreator = {
  name: 'plugin-creator',
  description:
    'Writes a plugin for Ridavuz. Use it when the person wants to extend the application, share what they have set up, or draw an interface of their own in it.',
  body: `# Write a plugin

A plugin is a folder with a \`plugin.json\` and whatever it has of these:

| part | what it does |
|---|---|
| \`skills/NAME/SKILL.md\` | instructions that an agent reads when the work calls for them |
| \`commands/NAME.md\` | a text that the person calls by "/NAME" |
| \`hooks.toml\` | commands that run by themselves when something happens |
| \`mcp.json\` | servers that give the agent tools |
| \`ui/\` | scripts that draw panels |

Nothing is installed or built when somebody adds it. So every program in it is a whole file that runs as it is: no \`npm install\`, no \`pip install\`. If you need a library, bundle it into the file.

## 1. Choose the smallest part that does it

Ask what the person wants to be able to say, press or see. A way of working is a skill. Something they begin themselves is a command. What must happen every time is a hook. New abilities, or another service's data, are a server. Only what they want to look at needs a panel. Most good plugins have one or two of these. For a single skill there need be no plugin at all.

## 2. Write it

Make \`.ridavuz/plugins/NAME/\` in the folder that you work in. NAME has small letters, digits and dashes, and stands in \`plugin.json\` too:

~~~json
{
  "name": "release-notes",
  "display_name": "Release notes",
  "version": "1.0.0",
  "description": "Writes release notes from git.",
  "author": "…",
  "license": "MIT"
}
~~~

Only \`name\` has to be there. \`"platforms": ["linux", "macos"]\` leaves out the systems where it can't work. The description is for people who choose: what they get, in one sentence.

**A skill** is written as the skill "skill-creator" tells; read that first.

**A command** is what the agent reads in place of "/NAME":

~~~markdown
---
description: Writes release notes since a tag
---
Write release notes for everything since the tag "$1", or since the last one if that is empty. Keep in mind: $ARGUMENTS
~~~

\`$ARGUMENTS\` is all that was typed behind the name, \`$1\` its first word.

**Hooks**, one table each:

~~~toml
[[hooks]]
name = "Format"
event = "tool_call_after"
command = 'node -e "…"'
timeout_secs = 20

[hooks.condition]
type = "tool_name"
name = "edit_file|write_file"
~~~

The command runs in the conversation's folder, and gets one line of JSON on its input: \`event\`, \`conversation\`, \`folder\`; of a call also \`tool\`, \`input\`, \`files\` (full paths) and afterwards \`result\`; of a message its \`message\`. The variable \`RIDAVUZ_PLUGIN_FOLDER\` is the plugin's folder: \`node "$RIDAVUZ_PLUGIN_FOLDER/check.mjs"\`. \`tool_call_before\` and \`message_submit\` refuse by any exit code but 0, and say why on stderr; so a check that can't decide must end with 0. What \`tool_call_after\` prints, the agent reads. Other events: \`session_start\`, \`turn_end\`, \`on_error\`, \`waiting_for_user\`. \`background = true\` is for what nobody has to wait for. Be quick: each hook holds up each call that it is for.

**A server** speaks the Model Context Protocol over its input and output:

~~~json
{ "mcpServers": { "tables": { "command": "node", "args": ["./server.mjs"] } } }
~~~

Paths that begin with \`./\` go on from the plugin's folder. Print nothing but the protocol on stdout. Give each tool a name that says what it does, a description that says when to take it, and an input schema; mark the ones that only look with \`readOnlyHint\`. Answer mistakes with \`isError\` and the way to mend them. One on another computer has \`"url"\` in place of the command. Keys come from variables that the person sets, \`"env": { "TOKEN": "\${MY_TOKEN}" }\`, and never stand in a file.

**A panel** is a script in \`ui/\`, named in \`plugin.json\` by the place where it draws: \`"ui": { "workpane.panel": "panel.js" }\`. The places are \`workpane.panel\` (right panel), \`sidebar.section\`, \`conversation.composer.dock\` (above the message field), \`conversation.chat.node\`, \`command.row\` and \`customize.plugins.detail\`.

~~~js
__ModuleLoader__.load({
  id: 'notepad',
  factory(require) {
    const { createElement: h, useState } = require('react')
    return {
      apply(ctx) {
        function Notepad() {
          const [text, setText] = useState(ctx.settings.get('text', ''))
          const change = ({ target }) => {
            setText(target.value)
            ctx.settings.set('text', target.value)
          }
          return h('textarea', { value: text, onChange: change, 'aria-label': 'Notes' })
        }
        ctx.slots.register({ name: 'workpane.panel', id: 'notepad', title: 'Notepad' }, Notepad)
      },
    }
  },
})
~~~

It runs by itself in a frame without a network, and is one plain script: no \`import\`, no JSX. React is there. \`ctx.settings\` keeps up to 64 KB; \`ctx.conversation\` and \`ctx.workspace\` tell where the person is; \`ctx.notifications.info(text)\` shows them something; \`ctx.theme.getTheme().active.colorScheme\` is "light" or "dark", and it has to look right in both. It must work by keyboard, and in a column 300 pixels wide.

## 3. Try it

- \`plugin.json\` and \`mcp.json\` have to be valid JSON, \`hooks.toml\` valid TOML.
- Run each hook's command with a line of JSON as it would get: \`echo '{"event":"tool_call_after","files":[]}' | …\`. Look at its exit code, also for input that it doesn't expect.
- Start the server and send it \`initialize\` and \`tools/list\`, a line of JSON each.
- Check scripts with \`node --check\`.

## 4. Hand it over

Say what it brings, and what it can do on their computer. It is off: they find it in Customize, under Plugins, see there what it contains, and turn it on. After each change of its files they are asked again. It works in this folder; to have it in all folders they add it there by its full path, and to share it they put it into a repository, from which others add it as \`github:owner/repository\`.`,
}
