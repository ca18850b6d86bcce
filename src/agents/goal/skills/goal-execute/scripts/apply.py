"""Records what came of one step: exactly one fact."""

import sys

sys.dont_write_bytecode = True
import graph
from graph import Refusal


def best_step(known, counts):
    """The open one with the highest priority, and of several the first."""
    steps = [
        step
        for step in known.open_steps()
        if step["actor"] == "agent" and not graph.has_failed_too_often(step, counts)
    ]
    return min(steps, key=lambda step: graph.PRIORITIES.index(step["priority"]), default=None)


def named_step(known, counts, step_id):
    step = known.steps.get(step_id)
    if not step:
        raise Refusal(f"step {step_id} does not exist")
    if step["state"] != "open":
        raise Refusal(f"step {step_id} has already ended ({step['state']})")
    if step["actor"] != "agent":
        raise Refusal(f"step {step_id} is for a person")
    if graph.has_failed_too_often(step, counts):
        raise Refusal(f"step {step_id} has failed twice and is left to the planner")
    return step


def execute(call, options):
    call.find_task(options)
    if options.ops:
        operations = graph.read_operations(options.ops)
        raise Refusal(f"execute cannot apply {operations[0].get('type') if operations else 'operations'}")
    findings = graph.parse_json("--findings", options.findings)
    with graph.locked(call.task.folder):
        known = call.task.load()
        failures = call.task.failures()
        counts = failures["counts"]
        wanted = options.step.strip()
        step = named_step(known, counts, wanted) if wanted else best_step(known, counts)
        if not step:
            call.note = graph.NO_STEP
            return

        def count_failure():
            counts[step["id"]] = counts.get(step["id"], 0) + 1
            call.task.write_json("failures.json", failures)

        if options.uncommitted:
            count_failure()
            call.error = f"step {step['id']} 未定稿"  # left unfinished, which is no fault of the call
            return
        fact = {"title": options.title, "content": options.content, "producedBy": step["id"], "findings": findings}
        try:
            known.apply({"type": "fact_added", **fact}, "execute")
        except Refusal:
            count_failure()
            raise
        call.task.write_path(known)
        if counts.pop(step["id"], 0):
            call.task.write_json("failures.json", failures)
        call.committed = True
        call.note = options.title.strip()


options = graph.Options()
options.add_argument("role", choices=["execute"])
options.add_argument("--step", default="", help="the id of the step that was done")
options.add_argument("--title", default="", help="what came of it, in one sentence")
options.add_argument("--content", default="")
options.add_argument("--findings", default="[]", help="a JSON list")
options.add_argument("--uncommitted", action="store_true", help="the step was left unfinished")
options.add_argument("--ops", default="", help=graph.argparse.SUPPRESS)
graph.run("execute", options, execute)
