import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, keyOf, person, signature } from "./people.mjs";

let server;
before(async () => (server = await startServer({ settings: "GeoDatabaseUrl = http://127.0.0.1:9/" })));
after(() => server?.stop());

// Every route has a line here. All but the administrator, who works at home, name the owner's project, which is $P; $W
// is a workflow there, and $D a document.
const table = `
                                                     admin    owner    reader   key      stranger nobody
/v1/user/login                                       invalid  invalid  invalid  invalid  invalid  invalid  {"name":"x","password":"y"}
GET:/v1/auth/github/login                            invalid  invalid  invalid  invalid  denied   invalid
GET:/v1/auth/github/callback                         invalid  invalid  invalid  invalid  invalid  invalid
/v1/auth/github/callback                             invalid  invalid  invalid  invalid  invalid  invalid
/v1/user/info                                        ok       ok       ok       ok       denied   sign-in
/v1/user/modify_language                             ok       ok       ok       denied   denied   sign-in  {"lang":"de"}
/v1/user/modify_password                             invalid  invalid  denied   denied   denied   sign-in  {"newPassword":"differs"}
/v1/user/create_account                              ok       denied   denied   denied   denied   sign-in  {"username":"new","newPassword":"Friendly#1","passwordAgain":"Friendly#1"}
/v1/user/list                                        ok       ok       ok       denied   denied   sign-in
/v1/user/search                                      ok       ok       ok       denied   denied   sign-in
/v1/user/delete                                      ok       denied   denied   denied   denied   sign-in  {"ids":[]}
/v1/user/belongings                                  ok       denied   denied   denied   denied   sign-in  {"id":1}
/v1/user/enabled                                     missing  denied   denied   denied   denied   sign-in  {"id":4711}
/v1/user/assign_role                                 invalid  denied   denied   denied   denied   sign-in  {"userId":0}
/v1/user/modify_user_password                        ok       denied   denied   denied   denied   sign-in  {"username":"new","newPassword":"Friendly#2"}
/v1/user/modify_telegram_id                          ok       denied   denied   denied   denied   sign-in  {"username":"new","telegramID":"7"}
/v1/role/list                                        ok       ok       ok       denied   denied   sign-in
/v1/role/create                                      ok       denied   denied   denied   denied   sign-in  {"name":"clerk"}
/v1/role/update                                      invalid  denied   denied   denied   denied   sign-in
/v1/role/delete                                      invalid  denied   denied   denied   denied   sign-in
/v1/role/menus                                       ok       ok       ok       denied   denied   sign-in  {"roleId":1}
/v1/role/assign_menus                                invalid  denied   denied   denied   denied   sign-in
/v1/menu/list                                        ok       ok       ok       denied   denied   sign-in
/v1/menu/user_menus                                  ok       ok       ok       denied   denied   sign-in
/v1/project/list                                     ok       ok       ok       denied   denied   sign-in
/v1/project/create                                   ok       ok       invalid  denied   denied   sign-in  {"name":"Next"}
/v1/project/createInviteUrl                          missing  ok       invalid  denied   denied   sign-in  {"uuid":"$P"}
/v1/project/modify_name                              missing  ok       missing  denied   denied   sign-in  {"uuid":"$P","name":"Home"}
/v1/project/delete_member                            missing  ok       missing  denied   denied   sign-in  {"uuid":"$P","member":"x"}
/v1/project/invitation                               invalid  invalid  invalid  denied   denied   sign-in  {"token":"x"}
GET:/v1/project/invite_url/a/b/c                     invalid  invalid  invalid  301      denied   sign-in
/v1/workflow/create                                  ok       ok       denied   ok       denied   sign-in  $D
/v1/workflow/modify                                  failed   ok       denied   ok       denied   sign-in  $D
/v1/workflow/test                                    ok       ok       denied   ok       denied   sign-in  $D
/v1/workflow/import_examples                         ok       denied   denied   denied   denied   sign-in  $D
/v1/workflow/get                                     denied   ok       ok       ok       denied   sign-in  {"id":$W}
/v1/workflow/run                                     denied   ok       denied   ok       denied   sign-in  {"id":$W}
/v1/workflow/enabled                                 denied   ok       denied   ok       denied   sign-in  {"id":$W}
/v1/workflow/publish                                 ok       ok       denied   ok       denied   sign-in  {"id":$W}
/v1/workflow/debug_go_plugin                         invalid  invalid  denied   invalid  denied   sign-in  {"nodeId":".."}
GET:/v1/workflow/engines                             ok       ok       ok       ok       denied   sign-in
/v1/workflow/list                                    ok       ok       ok       ok       denied   sign-in
/v1/workflow/total_list                              ok       ok       ok       ok       denied   sign-in
/v1/workflow/naming_person                           ok       ok       ok       ok       denied   sign-in  {"name":"x"}
/v1/workflow/naming_account                          ok       denied   denied   denied   denied   sign-in  {"name":"x"}
/v1/workflow/api_module_list                         ok       ok       ok       ok       denied   sign-in
/v1/workflow/api_list                                ok       ok       ok       ok       denied   sign-in
/v1/workflow/cron_list                               ok       ok       ok       ok       denied   sign-in
/v1/workflow/socket_list                             ok       ok       ok       ok       denied   sign-in
/v1/workflow/daemon_list                             ok       ok       ok       ok       denied   sign-in
/v1/daemon/start                                     denied   ok       denied   ok       denied   sign-in  {"workflowId":$W}
/v1/daemon/stop                                      denied   ok       denied   ok       denied   sign-in  {"workflowId":$W}
/v1/workflow/mcps                                    ok       ok       ok       ok       denied   sign-in
/v1/workflow/variable_list                           denied   ok       ok       ok       denied   sign-in  {"workflowId":$W}
GET:/v1/workflow/statistic/$W                        denied   ok       ok       ok       denied   sign-in
GET:/v1/workflow/relation_graph                      ok       ok       ok       ok       denied   sign-in
GET:/v1/workflow/execution_relation?execution_uid=1  failed   failed   failed   failed   denied   sign-in
/v1/workflow/version/list                            denied   ok       ok       ok       denied   sign-in  {"workflowId":$W}
/v1/workflow/version/get                             denied   ok       ok       ok       denied   sign-in  {"workflowId":$W,"version":1}
/v1/workflow/version/rollback                        denied   ok       denied   ok       denied   sign-in  {"workflowId":$W,"version":1}
/v1/workflow_template/list                           ok       ok       ok       ok       denied   ok
/v1/workflow_template/detail                         failed   failed   failed   failed   denied   failed   {"templateId":9}
/v1/workflow_template/clone                          failed   failed   denied   failed   denied   sign-in  {"templateId":9}
/v1/workflow/run_overview                            ok       ok       ok       ok       denied   sign-in
/v1/workflow/daily_exec_count                        ok       ok       ok       ok       denied   sign-in
/v1/workflow/daily_total_exec_count                  ok       ok       ok       ok       denied   sign-in
/v1/workflow/geo_country_count                       ok       ok       ok       ok       denied   sign-in
/v1/workflow/geo_download_mmdb                       ok       denied   denied   denied   denied   sign-in
/v1/workflow/geo_download_progress                   ok       ok       ok       ok       denied   sign-in
/v1/workflow/running_appinst_count                   denied   invalid  invalid  invalid  denied   sign-in  {"workflowId":$W}
/v1/workflow/appinst_cost_info                       ok       ok       ok       ok       denied   sign-in  {"workflowId":$W}
/v1/workflow/appinst_status_info                     ok       ok       ok       ok       denied   sign-in  {"workflowId":$W}
/v1/execution/info                                   ok       ok       denied   ok       denied   sign-in
/v1/execution/list                                   ok       ok       ok       ok       denied   sign-in
/v1/execution/fast_list                              ok       ok       ok       ok       denied   sign-in
/v1/execution/get                                    missing  missing  missing  missing  denied   sign-in  {"uid":"1"}
/v1/execution/input                                  missing  missing  missing  missing  denied   sign-in  {"uid":"1"}
/v1/execution/output                                 missing  missing  missing  missing  denied   sign-in  {"uid":"1"}
/v1/execution/result                                 missing  missing  missing  missing  denied   sign-in  {"uid":"1"}
/v1/execution/stop                                   missing  missing  denied   missing  denied   sign-in  {"uid":"1"}
/v1/execution/repetition                             missing  missing  missing  missing  denied   sign-in  {"uid":"1"}
/v1/execution/retry                                  missing  missing  denied   missing  denied   sign-in  {"uid":"1"}
/v1/execution/pause                                  missing  missing  denied   missing  denied   sign-in  {"uid":"1"}
/v1/execution/resume                                 denied   denied   denied   denied   denied   sign-in  {"uid":"1"}
/v1/execution/delete_all                             ok       denied   denied   denied   denied   sign-in
/v1/user/get_log_config                              ok       ok       ok       ok       denied   sign-in
/v1/user/set_log_config                              ok       ok       denied   ok       denied   sign-in  {"days":"30"}
/v1/user/get_va_config                               ok       ok       ok       denied   denied   sign-in
/v1/user/set_va_config                               ok       denied   denied   denied   denied   sign-in
/v1/user/get_keyboard_rpa_config                     ok       ok       ok       denied   denied   sign-in
/v1/user/set_keyboard_rpa_config                     ok       denied   denied   denied   denied   sign-in
/v1/user/enable_keyboard_rpa                         ok       denied   denied   denied   denied   sign-in  {"id":1}
GET:/v1/user/new_message                             ok       ok       ok       denied   denied   sign-in
/v1/message/list                                     ok       ok       ok       denied   denied   sign-in
GET:/v1/message/detail/1                             ok       ok       ok       denied   denied   sign-in
/v1/message/read                                     ok       ok       ok       denied   denied   sign-in
/v1/message/delete                                   ok       ok       ok       denied   denied   sign-in
/v1/user/get_alert_setting                           ok       ok       ok       ok       denied   sign-in
/v1/user/set_alert_setting                           ok       ok       denied   ok       denied   sign-in
/v1/user/test_alert                                  ok       ok       denied   ok       denied   sign-in
GET:/v1/weixin_work/callback/a/b                     ok       ok       ok       ok       ok       ok
/v1/weixin_work/callback/a/b                         ok       ok       ok       ok       ok       ok
GET:/v1/wx_official_account/callback/a               ok       ok       ok       ok       ok       ok
/v1/wx_official_account/callback/a                   ok       ok       ok       ok       ok       ok
/v1/chatbot/weixin-kefu                              ok       ok       ok       ok       denied   sign-in
GET:/v1/chatbot/list                                 ok       ok       ok       ok       denied   sign-in
/v1/chatbot/telegram                                 ok       ok       ok       ok       denied   sign-in
/v1/chatbot/dingtalk                                 ok       ok       ok       ok       denied   sign-in
/v1/chatbot/feishu                                   ok       ok       ok       ok       denied   sign-in
/v1/chatbot/wecom-aibot                              ok       ok       ok       ok       denied   sign-in
/v1/chatbot/tags                                     ok       ok       ok       ok       denied   sign-in
/v1/chatbot/enabled                                  failed   ok       denied   ok       denied   sign-in  {"workflowId":$W,"enabled":true}
/v1/chatbot/delete                                   failed   failed   denied   failed   denied   sign-in  {"workflowId":$W}
/v1/chatbot/daily_new_users                          ok       ok       ok       ok       denied   sign-in
/v1/chatbot/daily_active_users                       ok       ok       ok       ok       denied   sign-in
/v1/chatbot/daily_received_msg                       ok       ok       ok       ok       denied   sign-in
/v1/chatbot/bot_user_overview                        ok       ok       ok       ok       denied   sign-in
/v1/user/get_llm_setting                             ok       ok       ok       ok       denied   sign-in
/v1/user/set_llm_setting                             ok       ok       denied   ok       denied   sign-in
/v1/rag/model_list                                   ok       ok       denied   ok       denied   sign-in
/v1/rag/check_key                                    failed   failed   denied   failed   denied   sign-in
/v1/rag/knowledge_list                               ok       ok       ok       ok       denied   sign-in
/v1/rag/outdated_knowledge                           ok       ok       ok       ok       denied   sign-in
/v1/rag/add_knowledge                                failed   failed   denied   failed   denied   sign-in  {"fileId":"x"}
/v1/rag/update_knowledge                             invalid  invalid  denied   invalid  denied   sign-in  {"id":4711}
/v1/rag/rename_knowledge                             invalid  invalid  denied   invalid  denied   sign-in  {"id":4711}
/v1/rag/delete_knowledge                             ok       ok       denied   ok       denied   sign-in  {"ids":[]}
GET:/v1/rag/knowledge/1                              denied   denied   denied   denied   denied   sign-in
GET:/v1/rag/knowledge_chunks/1                       denied   denied   denied   denied   denied   sign-in
GET:/v1/rag/knowledge_users/1                        ok       ok       ok       ok       denied   sign-in
/v1/user/get_web_search_setting                      ok       ok       ok       ok       denied   sign-in
/v1/user/set_web_search_setting                      ok       ok       denied   ok       denied   sign-in
/v1/user/get_web_search_usage                        ok       ok       ok       ok       denied   sign-in
/v1/user/get_web_search_options                      ok       ok       ok       ok       denied   sign-in
/v1/user/test_web_search_setting                     invalid  invalid  denied   invalid  denied   sign-in  {"provider":"yuanbao"}
/v1/workflow/chat_history                            ok       ok       denied   ok       denied   sign-in  {"workflowId":1,"appInstId":"x"}
/v1/agent/chat                                       invalid  invalid  invalid  invalid  denied   sign-in
/v1/agent/simple-chat                                invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/agent/list                                   ok       ok       ok       ok       denied   sign-in
/v1/agent/create                                     ok       ok       ok       ok       denied   sign-in  {"name":"x"}
GET:/v1/agent/x                                      denied   denied   denied   denied   denied   sign-in
PUT:/v1/agent/x                                      denied   denied   denied   denied   denied   sign-in
DELETE:/v1/agent/x                                   denied   denied   denied   denied   denied   sign-in
GET:/v1/agent/settings                               ok       ok       ok       ok       denied   sign-in
PUT:/v1/agent/settings                               invalid  invalid  invalid  invalid  denied   sign-in  {"agentUid":"x"}
GET:/v1/agent/export?agentUid=x                      invalid  invalid  invalid  invalid  denied   sign-in
/v1/agent/import                                     invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/agent/env                                    ok       ok       ok       ok       denied   sign-in
GET:/v1/agent/bootstrap-status                       ok       ok       ok       ok       denied   sign-in
/v1/agent/quick-setup                                invalid  invalid  denied   invalid  denied   sign-in
GET:/v1/agent/sessions                               ok       ok       ok       ok       denied   sign-in
/v1/agent/sessions                                   ok       ok       ok       ok       denied   sign-in
PUT:/v1/agent/sessions/x                             invalid  invalid  invalid  invalid  denied   sign-in  {"title":"x"}
PUT:/v1/agent/sessions/x/folder                      invalid  invalid  invalid  invalid  denied   sign-in
PUT:/v1/agent/sessions/x/archive                     invalid  invalid  invalid  invalid  denied   sign-in
DELETE:/v1/agent/sessions/x                          ok       ok       ok       ok       denied   sign-in
/v1/agent/sessions/x/stop                            invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/agent/sessions/x/messages                    invalid  invalid  invalid  invalid  denied   sign-in
DELETE:/v1/agent/sessions/x/messages                 invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/agent/scheduled-tasks                        ok       ok       ok       ok       denied   sign-in
/v1/agent/scheduled-tasks                            invalid  invalid  invalid  invalid  denied   sign-in
/v1/agent/scheduled-tasks/preview                    invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/agent/scheduled-tasks/x                      invalid  invalid  invalid  invalid  denied   sign-in
PUT:/v1/agent/scheduled-tasks/x                      invalid  invalid  invalid  invalid  denied   sign-in
DELETE:/v1/agent/scheduled-tasks/x                   invalid  invalid  invalid  invalid  denied   sign-in
PUT:/v1/agent/scheduled-tasks/x/enable               invalid  invalid  invalid  invalid  denied   sign-in
/v1/agent/scheduled-tasks/x/run                      invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/agent/scheduled-tasks/x/runs                 invalid  invalid  invalid  invalid  denied   sign-in
/v1/agent/image                                      invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/user/version                                 ok       ok       ok       denied   denied   sign-in
GET:/v1/system/node                                  ok       ok       ok       denied   denied   sign-in
GET:/v1/system/changelog                             ok       ok       ok       denied   denied   sign-in
GET:/v1/system/check_version                         failed   failed   failed   denied   denied   sign-in
GET:/v1/system/upgrade                               ok       denied   denied   denied   denied   sign-in
GET:/v1/system/upgrade_progress                      ok       ok       ok       denied   denied   sign-in
GET:/v1/system/skills                                ok       ok       ok       ok       denied   sign-in
GET:/v1/system/skill_md?dir=form                     ok       ok       ok       ok       denied   sign-in
/v1/system/upload_skill                              invalid  invalid  denied   invalid  denied   sign-in
/v1/system/save_skill_md                             invalid  invalid  denied   invalid  denied   sign-in
/v1/system/delete_skill                              invalid  invalid  denied   invalid  denied   sign-in
/v1/external_mcp/list                                ok       ok       ok       ok       denied   sign-in
GET:/v1/external_mcp/config                          ok       ok       denied   ok       denied   sign-in
PUT:/v1/external_mcp/config                          invalid  invalid  denied   invalid  denied   sign-in
PUT:/v1/external_mcp/x/toggle                        invalid  invalid  denied   invalid  denied   sign-in
PUT:/v1/external_mcp/x/tools                         invalid  invalid  denied   invalid  denied   sign-in  {"all":true}
/v1/external_mcp/x/refresh                           invalid  invalid  denied   invalid  denied   sign-in
DELETE:/v1/external_mcp/x                            invalid  invalid  denied   invalid  denied   sign-in
GET:/v1/agent/session-folders                        ok       ok       ok       ok       denied   sign-in
/v1/agent/session-folders                            ok       ok       ok       ok       denied   sign-in  {"name":"x"}
PUT:/v1/agent/session-folders/x                      invalid  invalid  invalid  invalid  denied   sign-in  {"name":"x"}
DELETE:/v1/agent/session-folders/x                   invalid  invalid  invalid  invalid  denied   sign-in
DELETE:/v1/agent/session-folders/x/sessions          invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/agent_trace/list                             ok       ok       ok       ok       denied   sign-in
GET:/v1/agent_trace/stats                            ok       ok       ok       ok       denied   sign-in
GET:/v1/agent_trace/sessions                         ok       ok       ok       ok       denied   sign-in
/v1/agent_trace/export                               missing  missing  denied   missing  denied   sign-in  {"traceUid":"x"}
GET:/v1/agent_trace/execution/x                      ok       ok       ok       ok       denied   sign-in
GET:/v1/agent_trace/session/x                        ok       ok       ok       ok       denied   sign-in
GET:/v1/agent_trace/span/x/payload                   missing  missing  missing  missing  denied   sign-in
GET:/v1/agent_trace/x                                missing  missing  missing  missing  denied   sign-in
GET:/v1/agent_trace/x/spans                          missing  missing  missing  missing  denied   sign-in
DELETE:/v1/agent_trace/x                             missing  missing  missing  missing  denied   sign-in
/v1/env_variable/create                              ok       ok       denied   ok       denied   sign-in  {"key":"KEY","value":"","type":"string"}
/v1/env_variable/modify                              ok       ok       denied   ok       denied   sign-in  {"key":"KEY","value":"x"}
/v1/env_variable/list                                ok       ok       ok       ok       denied   sign-in
/v1/env_variable/delete                              ok       ok       denied   ok       denied   sign-in  {"keys":["KEY"]}
/v1/local_variable/create                            denied   ok       denied   ok       denied   sign-in  {"workflowId":$W,"key":"key","value":"","type":"string"}
/v1/local_variable/list                              ok       ok       ok       ok       denied   sign-in  {"workflowId":$W}
/v1/local_variable/delete                            ok       ok       denied   ok       denied   sign-in  {"workflowId":$W,"keys":["key"]}
/v1/data_table/create                                ok       ok       denied   ok       denied   sign-in  {"name":"Customers"}
/v1/data_table/list                                  ok       ok       ok       ok       denied   sign-in
/v1/data_table/get                                   missing  missing  missing  missing  denied   sign-in  {"uid":"x"}
/v1/data_table/rename                                ok       ok       denied   ok       denied   sign-in  {"uid":"x","name":"y"}
/v1/data_table/delete                                ok       ok       denied   ok       denied   sign-in  {"uid":"x"}
/v1/data_table/add_column                            missing  missing  denied   missing  denied   sign-in  {"uid":"x","name":"y","type":"string"}
/v1/data_table/delete_column                         missing  missing  denied   missing  denied   sign-in  {"uid":"x","colName":"y"}
/v1/data_table/add_row                               missing  missing  denied   missing  denied   sign-in  {"uid":"x"}
/v1/data_table/update_row                            missing  missing  denied   missing  denied   sign-in  {"uid":"x","rowId":1}
/v1/data_table/delete_row                            missing  missing  denied   missing  denied   sign-in  {"uid":"x","rowId":1}
/v1/data_table/delete_rows                           missing  missing  denied   missing  denied   sign-in  {"uid":"x","rowIds":[1]}
/v1/data_table/rows                                  missing  missing  missing  missing  denied   sign-in  {"uid":"x"}
/v1/data_table/import                                invalid  invalid  denied   invalid  denied   sign-in
/v1/custom_app/create                                ok       ok       denied   ok       denied   sign-in  {"name":"Greet","code":"1"}
/v1/custom_app/update                                invalid  invalid  denied   invalid  denied   sign-in  {"id":4711}
/v1/custom_app/used                                  invalid  invalid  invalid  invalid  denied   sign-in  {"id":4711}
/v1/custom_app/toggle                                invalid  invalid  denied   invalid  denied   sign-in  {"id":4711,"status":0}
/v1/custom_app/delete                                ok       ok       denied   ok       denied   sign-in  {"id":4711}
/v1/custom_app/list                                  ok       ok       ok       ok       denied   sign-in
/v1/custom_app/detail                                invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/custom_app/templates                         ok       ok       ok       ok       denied   sign-in
GET:/v1/custom_app/check_env                         ok       ok       ok       ok       denied   sign-in
/v1/custom_app/debug                                 ok       ok       denied   ok       denied   sign-in  {"code":"1"}
/v1/custom_app/export                                ok       ok       ok       ok       denied   sign-in
/v1/custom_app/import                                invalid  invalid  denied   invalid  denied   sign-in
/v1/approval/list                                    ok       ok       ok       denied   denied   sign-in
GET:/v1/approval/get/1                               missing  missing  missing  missing  denied   sign-in
/v1/approval/submit                                  failed   failed   failed   denied   denied   sign-in  {"ids":[1],"status":1}
/v1/file/mkdir                                       ok       ok       denied   ok       denied   sign-in  {"dir":"a"}
/v1/file/update                                      ok       ok       denied   ok       denied   sign-in  {"filename":"b","key":"a/b","content":"x"}
/v1/file/upload                                      invalid  invalid  denied   invalid  denied   sign-in
/v1/file/list                                        ok       ok       ok       ok       denied   sign-in
/v1/file/detail                                      ok       ok       ok       ok       denied   sign-in  {"key":"a/b"}
/v1/file/goal                                        illegal  illegal  illegal  illegal  denied   sign-in
GET:/v1/file/download?key=a/b                        ok       ok       ok       ok       denied   sign-in
/v1/file/open_location                               illegal  illegal  denied   illegal  denied   sign-in  {"key":".."}
/v1/file/delete                                      ok       ok       denied   ok       denied   sign-in  {"keyList":["a"]}
/v1/user/upload                                      invalid  invalid  invalid  invalid  denied   sign-in
GET:/v1/user/preview/x                               ok       ok       ok       ok       denied   sign-in
GET:/v1/user/download/x                              ok       ok       ok       ok       denied   sign-in
/v1/form/add                                         ok       ok       denied   ok       denied   sign-in  {"name":"Form","jsonStr":"{}"}
/v1/form/update                                      missing  missing  denied   missing  denied   sign-in  {"uid":"x"}
/v1/form/get                                         invalid  invalid  invalid  invalid  denied   sign-in  {"uid":"x"}
/v1/form/list                                        ok       ok       ok       ok       denied   sign-in
/v1/form/delete                                      ok       ok       denied   ok       denied   sign-in  {"uid":"x"}
/v1/form/related_workflows                           ok       ok       ok       ok       denied   sign-in  {"uid":"x"}
/v1/form/submit                                      invalid  invalid  invalid  invalid  denied   sign-in
/v1/form/list_inst                                   ok       ok       ok       ok       denied   sign-in
/v1/form/inst                                        missing  missing  missing  missing  denied   sign-in  {"opId":1}
/v1/webhook/telegram/x                               denied   denied   denied   denied   denied   denied   {"update_id":1}
/v1/workflow/delete                                  ok       ok       denied   ok       denied   sign-in  {"ids":[$W]}
/v1/user/logout                                      ok       ok       ok       denied   denied   sign-in
`;

const document =
  '{"workflowId":$W,"name":"w","desc":"","engine":"fast","apps":[{"instId":"a","template":"start-trigger"}]}';

const words = {
  "requestError.invalidParams": "invalid",
  "requestError.notExist": "missing",
  "requestError.illegalParams": "illegal",
  internalError: "failed",
  permissionDenied: "denied",
  loginVerificationError: "sign-in",
};

test("every route gives everybody what they may have, and no more", async () => {
  const admin = await administrator(server);
  const owner = await colleague(server, admin, "owner");
  const reader = await colleague(server, admin, "reader");
  const stranger = await colleague(server, admin, "stranger");
  const invitation = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  await reader.get(new URL(invitation.url).pathname);
  const home = { Project: owner.project };
  for (const somebody of [owner, reader, stranger]) somebody.headers = home;
  const everybody = [admin, owner, reader, person(server), stranger, person(server, home)];
  const key = keyOf(server, owner.project);
  const { id } = await owner.post("/v1/workflow/create", document.replace("$W", 0));
  const filled = (text) => text.replace("$P", owner.project).replace("$D", document).replace("$W", id);

  const [titles, ...rows] = table.trim().split("\n");
  const wanted = [];
  const got = [];
  for (const row of rows) {
    const [route, ...cells] = row.split(/ +/);
    const results = cells.slice(0, everybody.length);
    const body = filled(cells[everybody.length] ?? "{}");
    const [, method = "POST", pattern] = route.match(/^(?:([A-Z]+):)?(.*)/);
    const address = filled(pattern);
    const [path, line] = address.split("?");
    const answers = [];
    for (const [at, somebody] of everybody.entries()) {
      const signed = at === 3 ? signature(key, method, path, { line }) : {};
      const answer = await somebody.send(method, address, ["GET", "DELETE"].includes(method) ? "" : body, signed);
      // Files and refusals that people see in place of one aren't in the envelope.
      const isEnvelope = answer.body && answer.headers["content-type"].startsWith("application/json");
      const code = isEnvelope && JSON.parse(answer.body).response.error?.code;
      answers.push(answer.status !== 200 ? answer.status : code ? (words[code] ?? code) : "ok");
    }
    wanted.push([route, ...results].join(" "));
    got.push([route, ...answers].join(" "));
  }
  assert.deepEqual(got, wanted, titles);
});

test("the key of an administrator's project has none of an administrator's rights", async () => {
  const admin = await administrator(server);
  const { defaultProjectUuid: home } = await admin.post("/v1/user/info");
  const { uuid: side } = await admin.post("/v1/project/create", { name: "Side" });
  const key = keyOf(server, side);
  const cases = [
    ["/v1/user/modify_user_password", { username: "quenrift", newPassword: "Friendly#2" }],
    ["/v1/user/create_account", { username: "mole", newPassword: "Friendly#1", passwordAgain: "Friendly#1" }],
    ["/v1/project/createInviteUrl", { uuid: home }],
    ["/v1/role/create", { name: "mole" }],
    ["/v1/execution/delete_all", {}],
  ];
  for (const [path, body] of cases) {
    const { error } = await person(server).post(path, body, signature(key, "POST", path));
    assert.equal(error?.code, "permissionDenied", path);
  }
});
