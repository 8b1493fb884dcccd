#include "Runtime/Player/PlayerLogSetup.h"

#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogFile.h"
#include "Runtime/Player/DataFolder.h"
#include "Runtime/System/UserHomeFolder.h"

#include <cstdlib>

using core::string;
using core::string_ref;

namespace
{
constexpr char kDefaultCompany[] = "Unknown Vendor";
constexpr char kDefaultProduct[] = "Unknown Quarn Application";
constexpr int kExitCodeWithoutLog = 127;

string GetPathInLogFolder(string_ref name)
{
    string company, product;
    ReadApplicationInfo(company, product);
    const string folder = AppendPathName("Library/Logs", AppendPathName(company, product));
    return AppendPathName(GetUserHomeFolder(), AppendPathName(folder, name));
}

/// The path that follows an option. Its folder is created.
string GetPathArgument(const char* option)
{
    string path = GetCommandLineArgumentValue(option);
    ConvertBackslashes(path.data());
    const string_ref folder = DeleteLastPathNameComponent(path);
    if (!folder.empty())
        CreateDirectoryRecursive(folder);
    return path;
}

[[noreturn]] void ExitWithoutLog(string_ref message)
{
    WriteToSavedStdout(message.data(), message.size());
    exit(kExitCodeWithoutLog);
}

bool OpenCleanedLogFile()
{
    const string path = GetPathArgument("cleanedLogFile");
    FILE* file = path.empty() ? nullptr : fopen(path.c_str(), "w");
    if (!file)
    {
        PrintfConsole("Unable to open log %s\n", path.c_str());
        return false;
    }
    AddCleanedLogHandler(file);
    return true;
}

bool IsReservedDeviceName(string_ref name)
{
    const string device = core::ToLower(name.substr(0, name.find('.')));
    if (device == "con" || device == "prn" || device == "aux" || device == "nul")
        return true;
    return device.size() == 4 && (device.starts_with("com") || device.starts_with("lpt")) && device.back() >= '0' &&
           device.back() <= '9';
}
} // namespace

string SetupPlayerLogFile()
{
    string path;
    const bool isNamed = HasCommandLineArgument("logfile");
    if (isNamed)
    {
        path = GetPathArgument("logfile");
    }
    else if (!HasCommandLineArgument("nolog") && !HasBootConfigKey("nolog") && !IsHeadless())
    {
        path = GetPlayerLogPath();
        if (IsFileCreated(path) && !IsFileLocked(path))
            MoveFileReplacing(path, GetPreviousPlayerLogPath());
    }

    if (!OpenLogFile(path.c_str(), HasCommandLineArgument("appendlog")) && isNamed)
        ExitWithoutLog("Unable to open log file, exiting.\n");
    if (HasCommandLineArgument("cleanedLogFile") && !OpenCleanedLogFile())
        ExitWithoutLog("Unable to open cleaned log file, exiting.\n");
    return path;
}

string GetPlayerLogPath()
{
    return GetPathInLogFolder("Player.log");
}

string GetPreviousPlayerLogPath()
{
    return GetPathInLogFolder("Player-prev.log");
}

bool ReadApplicationInfo(string& company, string& product)
{
    if (company.empty())
        company = kDefaultCompany;
    if (product.empty())
        product = kDefaultProduct;
    string text(kMemTempAlloc);
    if (!ReadTextFile(text, AppendPathName(GetDataFolder(), "app.info")))
        return false;

    dynamic_array<string_ref> lines(kMemTempAlloc);
    core::SplitToRefs(text, '\n', lines);
    string* const names[] = {&company, &product};
    for (size_t i = 0; i < lines.size() && i < 2; ++i)
    {
        const string name = SanitizeFileName(lines[i]);
        if (!name.empty())
            *names[i] = name;
    }
    return true;
}

string SanitizeFileName(string_ref name)
{
    string result(name.substr(name.find_first_not_of(" ")), kMemTempAlloc);
    if (result.empty())
        return result;
    if (result.front() == '.')
        result.front() = '_';
    if (result.back() == ' ' || result.back() == '.')
        result.back() = '_';
    constexpr string_ref kForbidden("/?<>\\:*|\"\0", 10);
    for (char& c : result)
        if (kForbidden.find(c) != string_ref::npos)
            c = '_';
    if (CheckFileName(result) != kFileNameGood)
        result.clear();
    return result;
}

FileNameFault CheckFileName(string_ref name)
{
    if (name.find_first_of("\\/") != string_ref::npos || IsReservedDeviceName(name) || name.starts_with("."))
        return kFileNameReserved;
    if (name.ends_with(" ") || name.ends_with("."))
        return kFileNameReserved;
    if (name.starts_with(" ") || name.find_first_of("\"*/:<>?\\|") != string_ref::npos)
        return kFileNameHasForbiddenCharacter;
    return kFileNameGood;
}
