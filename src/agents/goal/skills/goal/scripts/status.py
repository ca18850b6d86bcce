"""Tells how a task stands, and changes nothing."""

import sys

sys.dont_write_bytecode = True
import graph


def status(call, options):
    if not options.dir.strip() and not graph.tasks_in_progress(options.work_dir):
        call.error = graph.NO_TASK  # which is what the caller wants to know, and no failure
        return
    others = call.find_task(options)
    if not options.dir.strip():
        call.note = f'Found the task "{call.task.load().title}", which is in progress.'
        if others:
            call.note += f" {others} more in progress here: pass --dir to continue another one."


graph.run("status", graph.Options(), status)
