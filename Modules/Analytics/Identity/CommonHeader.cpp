#include "Modules/Analytics/Identity/CommonHeader.h"

#include "Runtime/Serialize/JSONText.h"

void WriteCommonHeader(const CommonHeader& header, JSONWrite& writer)
{
    const auto writeText = [&writer](const core::string& text, const char* name)
    {
        if (!text.empty())
            writer.Transfer(text, name);
    };
    writer.Transfer(header.appid, "appid");
    writer.Transfer(header.userid, "userid");
    writer.Transfer(header.sessionid, "sessionid");
    writer.Transfer(header.platform, "platform");
    writer.Transfer(header.platformid, "platformid");
    writer.Transfer(header.sdkVersion, "sdk_ver");
    writer.Transfer(header.runMode, "runMode");
    writeText(header.sdkRevision, "sdk_rev");
    if (header.sessionCount != 0)
        writer.Transfer(header.sessionCount, "session_count");
    writeText(header.localprojectid, "localprojectid");
    writeText(header.buildGuid, "build_guid");
    writeText(header.deviceid, "deviceid");
    writeText(header.customDeviceid, "custom_deviceid");
    writeText(header.customUserid, "custom_userid");
    writeText(header.identityToken, "identity_token");
    if (header.isServiceDisabled)
        writer.Transfer(header.isServiceDisabled, "service_disabled");
    if (!header.sessionTags.empty())
    {
        writer.BeginField("session_tags");
        writer.BeginArray();
        for (const core::string& tag : header.sessionTags)
            writer.Transfer(tag, "data");
        writer.EndField();
    }
    if (!header.buildTags.empty())
        writer.Transfer(header.buildTags, "build_tags");
}

void BuildCommonHeaderText(const CommonHeader& header, core::string& text)
{
    JSONWrite writer;
    WriteCommonHeader(header, writer);
    writer.OutputToString(text, false);
}

void BuildCommonHeaderEnvelope(const CommonHeader& header, JSONWrite& writer, const char* memberName,
                               core::string& text, uint64_t timeSinceStart)
{
    WriteCommonHeader(header, writer);
    if (timeSinceStart != 0)
        writer.Transfer(timeSinceStart, "t_since_start");
    core::string members(kMemTempAlloc);
    writer.OutputToString(members, false);

    JSONWrite envelope;
    const JSONText json{members};
    envelope.Transfer(json, memberName);
    envelope.OutputToString(text, false);
}
