// The three agents that work towards a goal, played by a scripted model that does what their skills say.
import { writeFileSync } from "node:fs";
import { join } from "node:path";

export const step = (action, more) => ({
  type: "step_opened",
  from: ["fact_origin"],
  action,
  actor: "agent",
  priority: "normal",
  ...more,
});

// They find out how long a file is and how it ends. `cards` has theirs by name. Returns what their leader reads.
export function playTeam(models, space, cards) {
  writeFileSync(join(space, "letters.txt"), "a\nb\nc\n");
  const skillIn = (prompt, name) => prompt.match(new RegExp(`(/\\S+/skills/${name})/SKILL\\.md`))[1];
  const bash = (command) => ({ calls: [{ name: "bash", args: { command } }] });
  const receipts = [];
  const dirIn = ([task]) => task.text.match(/^Task folder: (\S+)$/m)[1];
  const hand = (agent, more = "") => ({
    name: `agent_${cards[agent].uid}`,
    args: { task: `Task folder: ${receipts[0].dir}\n${more}` },
  });

  const plans = [
    [step("Count the lines"), step("Name the last line")],
    [{ type: "goal_satisfied", goalId: "goal_final", satisfiedBy: ["fact_001", "fact_002"], reason: "Both are known" }],
  ];
  const decide = ([{ text: prompt }, ...messages], turn) => {
    const [skill, dir] = [skillIn(prompt, "goal-decide"), dirIn(messages)];
    return [
      () => bash(`cat ${skill}/SKILL.md ${dir}/task.json ${dir}/path.yaml`),
      () => ({ calls: [{ name: "write", args: { path: `${dir}/ops.json`, content: JSON.stringify(plans.shift()) } }] }),
      () => bash(`python3 ${skill}/scripts/apply.py decide --brief --dir ${dir} --ops ${dir}/ops.json`),
      () => ({ text: messages.at(-1).text }),
    ][turn]();
  };
  const execute = ([{ text: prompt }, ...messages], turn) => {
    const [skill, dir] = [skillIn(prompt, "goal-execute"), dirIn(messages)];
    const id = messages[0].text.match(/^Step: (\S+)$/m)[1];
    const result = id === "step_001" ? "$(wc -l < letters.txt) lines" : "The last line is $(tail -n 1 letters.txt)";
    return [
      () => bash(`cat ${skill}/SKILL.md ${dir}/path.yaml`),
      () =>
        bash(`python3 ${skill}/scripts/apply.py execute --brief --dir ${dir} --step ${id} --title "${result}" \\
  --content "$(cat <<'END'
It's what wc and tail say.
END
)"`),
      () => ({ text: messages.at(-1).text }),
    ][turn]();
  };
  const script =
    (name, options = "") =>
    (skill) =>
      bash(`python3 ${skill}/scripts/${name}.py ${options}`);
  const work = [
    (skill) => bash(`cat ${skill}/SKILL.md ${skill}/references/handoff.md`),
    script("status", '--work-dir "$PWD"'),
    () => ({ text: "Shall I begin?" }),
    script(
      "begin",
      '--work-dir "$PWD" --title Letters --origin "See letters.txt" --final-goal "Length and end are known"',
    ),
    () => ({ calls: [hand("goal-decide")] }),
    () => ({
      calls: Object.keys(receipts.at(-1).graph.steps).map((id) => hand("goal-execute", `Step: ${id}`)),
    }),
    () => ({ calls: [hand("goal-decide")] }),
    () => ({ text: "It has 3 lines and ends in c." }),
  ];
  const read = [];
  models.answer = ({ messages }) => {
    const [{ text: prompt }] = messages;
    const results = messages.filter(({ role }) => role === "tool");
    if (prompt.startsWith("You are goal-decide,")) return decide(messages, results.length);
    if (prompt.startsWith("You are goal-execute.")) return execute(messages, results.length);
    if (!prompt.startsWith("You are Goal.")) return { text: "Letters" };
    const last = messages.at(-1);
    if (last.role === "tool" && last.text.startsWith('{"dir":"/')) receipts.push(JSON.parse(last.text));
    read.push(last.text);
    return work.shift()(skillIn(prompt, "goal"));
  };
  return read;
}
