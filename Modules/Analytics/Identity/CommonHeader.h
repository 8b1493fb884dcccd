#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/String.h"

class JSONWrite;

/// Tells where events come from: the game, the installation, the session. Every upload begins with it.
struct CommonHeader
{
    core::string appid;
    core::string userid;
    uint64_t sessionid = 0;
    uint64_t sessionCount = 0;
    core::string sdkVersion;
    core::string sdkRevision;
    core::string platform;
    uint32_t platformid = 0;
    core::string localprojectid;
    core::string buildGuid;
    core::string deviceid;
    core::string customDeviceid;
    core::string customUserid;
    core::string identityToken;
    bool isServiceDisabled = false;
    core::string runMode;
    core::hash_set<core::string> sessionTags;
    dynamic_array<core::string> buildTags;
};

/// Writes the header into the object that is open.
void WriteCommonHeader(const CommonHeader& header, JSONWrite& writer);

void BuildCommonHeaderText(const CommonHeader& header, core::string& text);
/// Adds the header to what the writer holds, and the time unless it is 0: microseconds since the engine started. The
/// text is an object whose one member, of the given name, is all that.
void BuildCommonHeaderEnvelope(const CommonHeader& header, JSONWrite& writer, const char* memberName,
                               core::string& text, uint64_t timeSinceStart);
