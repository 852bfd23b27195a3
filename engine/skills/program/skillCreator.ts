/** How to write a skill. It comes with the program, and is read by the model like any other. */
export const skillCreator = {
  name: 'skill-creator',
  description:
    'Writes or improves a skill. Use it when the person wants to keep a way of working, teach you something for good, or change a skill that they have.',
  body: `# Write a skill

A skill is a folder with a \`SKILL.md\`. Every conversation sees only its name and description. The rest is read when the work calls for it. So the description decides whether it is ever used, and the body whether that was worth it.

## 1. Find out what it is for

Look first at what you have: the conversation so far, the files that it is about, how the work was done the last time. Often the person wants to keep just that. You have to know:

- which requests it should answer, in the words in which the person would ask
- what a good result looks like, and how one can tell
- what you would do wrong without it

Ask only for what you can't find out, all at once, with a suggestion for each.

If one line would do, it belongs into the folder's \`AGENTS.md\`. If it has to happen every time without anybody thinking of it, it is a hook. If it needs a service or a program that answers, it is a connector. Say so, and let the person choose.

## 2. Write it

Make \`.ridavuz/skills/NAME/SKILL.md\` in the folder that you work in. NAME is short, of small letters, digits and dashes, and says what is done: \`release-notes\`, not \`helper\`.

~~~markdown
---
name: release-notes
description: Writes release notes from the commits since the last tag. Use it when the person asks for release notes, a changelog or what is new in a version.
---

# Release notes

1. Run \`git describe --tags --abbrev=0\` to find the last tag, and \`git log --no-merges TAG..HEAD\` for what came after it.
2. Leave out what no user notices: tests, builds, dependencies.
3. …
~~~

**The description** is one or two sentences, at most 1,024 letters: what it does, then when to use it, with the words that people really say. It is for somebody who has to choose among fifty skills and sees nothing else. If it holds a colon, put it in quotes.

**The body** is for a capable colleague who knows the trade but not this house:

- Write what they can't know: names, places, commands that work here, decisions and their reasons, mistakes that were made. Leave out what every programmer knows.
- Give steps where the order counts, and a reason where they have to judge. A reason covers the cases that you didn't think of; "ALWAYS" and "NEVER" don't.
- Show one good example in place of three paragraphs about it.
- Say how to check the result, and what to do when a step fails.
- Stay below 200 lines. What only some cases need goes into files beside it, each named in the body with when to read it: "For Windows read \`windows.md\`."
- No keys, no passwords, nothing that will be wrong next month.

**Programs** go beside it too, where the same code would be written anew each time, or must not vary: \`scripts/collect.py\`. They run with what is on every computer, say what is wrong when they fail, and ask nothing. Whoever reads the skill is told the full path of its folder, so write "run \`python3 scripts/collect.py\` from the skill's folder".

Two more lines can stand between the dashes: \`disable-model-invocation: true\` if only the person may begin it, by "/", as for what publishes or deletes something; \`user-invocable: false\` if it is of no use to them there.

## 3. Try it

- Run every command and every program that it names, as it is written there.
- Take two or three requests as the person would put them, one of them just beside the subject. Would the description alone make you choose the skill for the right ones only?
- Do one of them by the text alone, as if you knew nothing else. Where you had to guess, a sentence is missing. What you never needed, delete.

## 4. Hand it over

Tell the person in a few sentences what it does and when it comes in. Then:

- Nobody follows it yet. They find it in Customize, under Skills, "This project", read it there and trust it. After each change they are asked again, since a text like this decides what agents do.
- From then on you use it by yourself, and they can call it with "/NAME".
- It lies in this folder, so everybody who has the folder gets it. To have it in all folders, they move it into their own skills folder: Skills, "Add skill", "Your own" shows which one that is. You can't write there.

## To improve one

Read all of it, and ask what went wrong, or look at the conversation in which it did. Find the sentence that led there, or the place where one was missing. Change that, rather than add another rule at the end, and try it again as above.`,
}
