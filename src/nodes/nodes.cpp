/*
 * Registers the kinds of nodes with the factory, one call per kind. The macro declares each
 * function right where it calls it, so the kinds need no headers of their own.
 */
#include "nodes/nodes.h"

namespace nodes {

// Calls the function at the end of a kind's source, which hands over the services that its constructor takes.
#define ADD(Kind)                                      \
    void Add##Kind(engine::Factory&, const Services&); \
    Add##Kind(factory, services)

// ADD(Approval) declares AddApproval and calls it with `factory` and `services`, so these
// parameters have to keep their names. The declaration stands inside namespace nodes: a kind must
// define its function there too, outside of any anonymous namespace, or the program doesn't link.
// A new kind needs a line here.
void AddNodes(engine::Factory& factory, const Services& services) {
    ADD(AgentApp);
    ADD(AggregationCondition);
    ADD(ApiRequest);
    ADD(Approval);
    ADD(AsyncApi);
    ADD(BotTrigger);
    ADD(Break);
    ADD(Callback);
    ADD(Condition);
    ADD(CreateRecognitionTask);
    ADD(Crontab);
    ADD(CustomApp);
    ADD(Daemon);
    ADD(DataTable);
    ADD(Database);
    ADD(DeDuplicate);
    ADD(DoNothing);
    ADD(DownloadTelegramFileToLocal);
    ADD(EmailApproval);
    ADD(ErrorTrigger);
    ADD(EventGateway);
    ADD(ForLoop);
    ADD(FormTask);
    ADD(FormTrigger);
    ADD(ForwardTelegramMessage);
    ADD(GoPlugin);
    ADD(GroupMessage);
    ADD(HtmlExtract);
    ADD(If);
    ADD(Interval);
    ADD(JsonToCsv);
    ADD(JsonToEcharts);
    ADD(KafkaTrigger);
    ADD(KnowledgeRetrieval);
    ADD(Llm);
    ADD(LocalVariable);
    ADD(McpTool);
    ADD(McpTrigger);
    ADD(MultiScript);
    ADD(Provider);
    ADD(PythonScfFunction);
    ADD(QuenriftAgent);
    ADD(ReadRssFeed);
    ADD(ReceiveInlineKeyboardEvent);
    ADD(RedisTrigger);
    ADD(RssTrigger);
    ADD(RsyslogTrigger);
    ADD(Script);
    ADD(SendTelegramBotMsg);
    ADD(SendWecomAibotMsg);
    ADD(SendWeixinKefuMessage);
    ADD(Socket);
    ADD(SshClient);
    ADD(Stop);
    ADD(SyncApi);
    ADD(ThrowException);
    ADD(UploadFileToDropbox);
    ADD(UploadLocalFileToTelegram);
    ADD(VoiceAssistant);
    ADD(VoicePlayback);
    ADD(WeixinKefuTrigger);
    ADD(WeixinOfficialAccountTrigger);
    ADD(WorkflowExecute);
    ADD(WorkflowOutput);
    ADD(WriteFile);
}

#undef ADD

}  // namespace nodes
