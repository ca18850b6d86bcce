// The kinds of nodes that wait for an answer from outside, as a torture uses them. Each entry says with which settings a
// node asks `user` (with a `form` of the project), how its open tasks are found ({app_inst} stands for all tables of that
// kind), by which request somebody answers one, and what is stored of every task in the end. Only nodes named "answered" get
// an answer.
export const waitingNodes = {
  callback: {
    settings: () => ({}),
    tasks: "select trigger_token id from {app_inst} t where trigger_token<>'' and name='answered' and status='doing'",
    answer: (token, words) => [`/v1/webhook/callback/${token}`, words],
    stored: "select trigger_token id, trigger_data words from {app_inst} t where trigger_token<>''",
  },
  approval: {
    settings: (title, user) => ({ title, members: [user], attr: "Any", timeout: 0 }),
    outlets: { true: true, false: false, timeout_branch: false }, // whether an answer leads there
    tasks: "select id, user from approval_operation t where name='answered' and status=0",
    answer: (id, comment) => ["/v1/approval/submit", { ids: [Number(id)], status: 1, comment }],
    stored: "select id, case when status=1 then comment else '' end words from approval_operation t",
  },
  "form-task": {
    settings: (title, user, form) => ({ form, members: [user], attr: "ANY" }),
    tasks:
      "select id, user, execution_uid run, node_id node from form_inst_operation t where name='answered' and status=0",
    answer: (id, words, executionUid, instId) => [
      "/v1/form/submit",
      { executionUid, instId, opId: Number(id), submitData: { words } },
    ],
    stored: "select id, case when status=1 then submit_data else '' end words from form_inst_operation t",
    read: (text) => text && JSON.parse(text).words,
  },
};
