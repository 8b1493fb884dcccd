#include "Runtime/Logging/LogFile.h"

#include "Host/Debugger.h"
#include "Host/OpenExternally.h"
#include "Runtime/Core/String.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogType.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <sys/stat.h>
#include <unistd.h>

namespace
{
char* s_Path;
bool s_Append;
FILE* s_Stream; // null until something is written or opened
int s_SavedStdout = -1;
int s_SavedStderr = -1;
FILE* s_CleanedLog;

void CloseStream()
{
    if (s_Stream && s_Stream != stdout && !s_Append)
        fclose(s_Stream);
    s_Stream = nullptr;
    free(s_Path);
    s_Path = nullptr;
    s_Append = false;
}

void CreateParentFolders(core::string_ref path)
{
    // The log opens before there is a file system.
    for (size_t separator = path.find('/', 1); separator != core::string_ref::npos;
         separator = path.find('/', separator + 1))
        mkdir(core::string(path.substr(0, separator)).c_str(), 0755);
}

/// A developer who watches the process in a debugger still reads the log there.
void EchoToDebugger(const char* format, va_list arguments)
{
    static const bool isDebuggerAttached = Host::IsDebuggerAttached();
    if (!isDebuggerAttached)
        return;
    char text[8192];
    va_list copy;
    va_copy(copy, arguments);
    const int length = vsnprintf(text, sizeof(text), format, copy);
    va_end(copy);
    if (length > 0)
        WriteToSavedStdout(text, std::min<size_t>(length, sizeof(text) - 1));
}

void WriteToCleanedLog(LogType, const char* format, va_list arguments)
{
    vfprintf(s_CleanedLog, format, arguments);
    fflush(s_CleanedLog);
}
} // namespace

bool OpenLogFile(const char* path, bool append)
{
    if (!path)
        return false;
    CloseStream();

    const char* override = getenv("QUARN_LOG_FILE");
    s_Path = strdup(override && *override ? override : path);
    s_Append = append;
    if (!*s_Path || strcmp(s_Path, "-") == 0)
    {
        s_Stream = stdout;
        return true;
    }

    CreateParentFolders(s_Path);
    s_Stream = fopen(s_Path, append ? "a+" : "w+");
    if (!s_Stream)
        return false;
    s_SavedStdout = dup(STDOUT_FILENO);
    s_SavedStderr = dup(STDERR_FILENO);
    dup2(fileno(s_Stream), STDOUT_FILENO);
    dup2(fileno(s_Stream), STDERR_FILENO);
    return true;
}

void CloseLogFile()
{
    ClearLogHandlers();
    CloseStream();
}

const char* GetLogFilePath()
{
    return s_Path ? s_Path : "";
}

void AddCleanedLogHandler(FILE* stream)
{
    s_CleanedLog = stream;
    AddLogHandler(&WriteToCleanedLog);
}

void OpenConsoleFile()
{
    if (!s_Path)
        LogError("Log file doesn't exist, you can enable it in Project Settings->Resolution And Presentation->Use "
                 "Player Log.");
    else
        Host::OpenExternally(s_Path);
}

void VPrintfConsole(const char* format, va_list arguments)
{
    if (!s_Stream)
        s_Stream = stdout;
    if (s_Stream != stdout)
        EchoToDebugger(format, arguments);
    vfprintf(s_Stream, format, arguments);
    fflush(s_Stream);
}

void PrintfConsole(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    VPrintfConsole(format, arguments);
    va_end(arguments);
}

void PrintConsoleLines(const char* text, int longestPiece)
{
    constexpr const char* kLineBreaks = "\r\n";
    while (*(text += strspn(text, kLineBreaks)))
        for (size_t left = strcspn(text, kLineBreaks); left > 0;)
        {
            const int piece = int(std::min<size_t>(left, longestPiece));
            PrintfConsole("%.*s\n", piece, text);
            text += piece;
            left -= piece;
        }
}

void WriteToSavedStdout(const char* text, size_t length)
{
    if (s_SavedStdout > 0)
    {
        [[maybe_unused]] const ssize_t written = write(s_SavedStdout, text, length);
        return;
    }
    fwrite(text, 1, length, stdout);
    fflush(stdout);
}
