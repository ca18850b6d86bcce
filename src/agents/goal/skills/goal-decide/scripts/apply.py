"""Applies the operations of the planner: all of them, or none."""

import sys

sys.dont_write_bytecode = True
import graph
from graph import Refusal

ALLOWED = (
    "step_opened",
    "step_dropped",
    "step_priority_changed",
    "goal_added",
    "goal_criterion_changed",
    "goal_satisfied",
    "goal_reverted",
    "goal_removed",
)


def check(operation):
    kind = operation.get("type")
    if operation.get("actor") == "human":
        raise Refusal("human steps are not accepted")
    if kind == "fact_added":
        raise Refusal("decide cannot add facts")
    if kind == "goal_added" and operation.get("kind") == "final":
        raise Refusal("decide cannot add another final goal")
    if kind not in ALLOWED:
        raise Refusal(f"decide cannot apply {kind}; it may apply {', '.join(ALLOWED)}")


def decide(call, options):
    call.find_task(options)
    operations = graph.read_operations(options.ops)
    for operation in operations:
        check(operation)
    with graph.locked(call.task.folder):
        known = call.task.load()
        if operations:
            known.apply_all(operations, "decide")
            call.task.write_path(known)
    call.committed = True


options = graph.Options()
options.add_argument("role", choices=["decide"])
options.add_argument("--ops", required=True, help="a JSON file with the operations")
graph.run("decide", options, decide)
