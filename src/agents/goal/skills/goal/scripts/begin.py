"""Creates a task folder: where the goal starts, and what must be true at its end."""

import os
import secrets
import sys

sys.dont_write_bytecode = True
import graph
from graph import Refusal


def begin(call, options):
    title, origin, final_goal = (
        graph.needed(vars(options), name) for name in ("title", "origin", "final_goal")
    )
    sub_goals = graph.texts(graph.parse_json("--sub-goals", options.sub_goals), "--sub-goals")
    types = graph.parse_json("--finding-types", options.finding_types) or {}
    work_dir = os.path.abspath(graph.needed(vars(options), "work_dir"))
    if not os.path.isdir(work_dir):
        raise Refusal(f"--work-dir is no folder: {work_dir}")

    new = graph.Graph()
    new.apply({"type": "project_created", "title": title, "findingTypes": types}, "human")
    new.apply({"type": "fact_added", "title": "起点", "content": origin}, "human")
    new.apply({"type": "goal_added", "kind": "final", "criterion": final_goal}, "human")
    for criterion in sub_goals:
        new.apply({"type": "goal_added", "kind": "sub", "criterion": criterion}, "human")

    tasks = os.path.join(work_dir, "goal")
    os.makedirs(tasks, exist_ok=True)
    # Of two that begin at once, the second finds the first one's task.
    with graph.locked(tasks):
        running = [] if options.new else graph.tasks_in_progress(work_dir)
        if running:
            call.task = running[0]
            known = call.task.load()
            raise Refusal(
                f'the task "{known.title}" is in progress in {call.task.folder}, with {len(known.open_steps())} open '
                "step(s): continue it, or pass --new for a task beside it"
            )
        call.task = graph.Task(os.path.join(tasks, secrets.token_hex(8)))
        os.makedirs(call.task.folder)
        task = {
            "title": title,
            "origin": origin,
            "finalGoal": final_goal,
            "subGoals": sub_goals,
            "findingTypes": types,
            "enableWorldGraph": options.enable_relation_graph,
        }
        call.task.write_json("task.json", task)
        if options.enable_relation_graph:
            call.task.write_relations(new)
        # With this file the folder becomes a task.
        call.task.write_path(new)
    call.committed = True


options = graph.Options(with_task=False)
options.add_argument("--work-dir", required=True)
options.add_argument("--title", required=True)
options.add_argument("--origin", required=True)
options.add_argument("--final-goal", required=True)
options.add_argument("--sub-goals", default="[]", help="a JSON list of texts")
options.add_argument("--finding-types", default="{}", help="a JSON object")
options.add_argument("--enable-relation-graph", action="store_true")
options.add_argument("--new", action="store_true", help="even if a task is in progress")
graph.run("begin", options, begin)
