#pragma once

namespace scripts {

// Forbids this process and its descendants for good to change their ProcessMark, and other processes of their system
// user: the resource limits, priorities and processors of these. Signals and tracing are left to the Ruleset. Makes
// only system calls; on false, errno tells why.
bool LeaveOtherProcessesAlone();

}  // namespace scripts
