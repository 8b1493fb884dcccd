#include "Modules/Analytics/Identity/CloudUserId.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/ApplicationPaths.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Threads/Mutex.h"

namespace
{
constexpr core::string_ref kNobody = "00000000000000000000000000000000";
}

core::string ReadLegacyAnalyticsUserId()
{
    const PlayerSettings* const settings = GetPlayerSettingsPtr();
    if (!settings)
        return {};
    const core::string data = GetPersistentDataPath();
    core::string text;
    for (const char* folder : {"%s/Quarn/%s/Analytics", "%s/Quarn/%s/Cloud/Analytics"})
    {
        const core::string path =
            AppendPathName(core::Format(folder, data.c_str(), settings->cloudProjectId.c_str()), "values");
        if (!IsFileCreated(path))
            continue;
        ReadTextFile(text, path);
        break;
    }

    constexpr core::string_ref kKey = "\"userid\":\"";
    const size_t key = text.find(kKey);
    if (key == core::string::npos)
        return {};
    const size_t begin = key + kKey.size();
    const size_t end = text.find('"', begin);
    return end != core::string::npos ? text.substr(begin, end - begin) : core::string();
}

core::string GetCloudUserId()
{
    static Mutex s_Mutex; // two threads make one ID
    Mutex::AutoLock lock(s_Mutex);
    const core::string stored = PlayerPrefs::GetString(kCloudUserIdKey, "");
    if (!stored.empty() && stored != kNobody)
        return stored;

    const core::string legacy = ReadLegacyAnalyticsUserId();
    if (!legacy.empty())
    {
        PlayerPrefs::SetString(kCloudUserIdKey, legacy);
        return legacy;
    }
    GUID guid;
    CreateGUID(guid);
    const core::string created(GUIDToString(guid), kMemString);
    PlayerPrefs::SetString(kCloudUserIdKey, created);
    PlayerPrefs::Sync();
    return created;
}
