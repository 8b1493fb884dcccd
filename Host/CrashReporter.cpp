#include "Host/CrashReporter.h"

#include "Host/CrashReport.h"
#include "Host/NativeSymbols.h"

#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstring>
#include <dirent.h>
#include <elf.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <link.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

namespace
{
using Field = Host::CrashReportField;
using Host::CrashReportWriter;

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT};
constexpr int kMaximumFrames = 256;

// What the handler needs lies ready: it can no longer ask for memory.
char s_ReportFile[PATH_MAX];
Host::CrashReporter::PostCrashCallback s_Callback;
struct sigaction s_Previous[std::size(kSignals)];
alignas(16) char s_Stack[256 * 1024]; // that of the main thread may be full

// --- Threads. Each of them must look at its own stack, when a signal tells it to. ---

struct Backtrace
{
    void* frames[kMaximumFrames];
    int count;
};
Backtrace s_Backtrace; // of one thread after the other

/// The thread whose turn it is, by its number, or one of these.
constexpr pid_t kNobody = 0, kAnswering = -1;
std::atomic<pid_t> s_AskedThread{kNobody};

int GetBacktraceSignal()
{
    return SIGRTMAX - 1;
}

/// The address at which the interrupted code goes on.
void* GetInstruction(const void* context)
{
    const mcontext_t& machine = static_cast<const ucontext_t*>(context)->uc_mcontext;
#ifdef __x86_64__
    return reinterpret_cast<void*>(machine.gregs[REG_RIP]);
#else
    return reinterpret_cast<void*>(machine.pc);
#endif
}

/// Keeps the call stack from the instruction on at which the signal came. Its address stands for the innermost
/// function.
void CaptureInterrupted(const void* context)
{
    void* const instruction = GetInstruction(context);
    s_Backtrace.count = Host::CaptureBacktrace(s_Backtrace.frames, kMaximumFrames);
    for (int i = 0; i < s_Backtrace.count; ++i)
    {
        if (s_Backtrace.frames[i] != instruction)
            continue;
        s_Backtrace.count -= i; // the rest is the handler's own
        memmove(s_Backtrace.frames, s_Backtrace.frames + i, s_Backtrace.count * sizeof(void*));
        return;
    }
    s_Backtrace.frames[0] = instruction;
    s_Backtrace.count = 1;
}

pid_t GetThreadNumber()
{
    return pid_t(syscall(SYS_gettid));
}

void OnBacktraceSignal(int, siginfo_t*, void* context)
{
    const int error = errno; // the interrupted code still needs it
    pid_t asked = GetThreadNumber();
    const bool isMyTurn = s_AskedThread.compare_exchange_strong(asked, kAnswering); // else it comes too late
    if (isMyTurn)
    {
        CaptureInterrupted(context);
        s_AskedThread = kNobody;
    }
    errno = error;
}

void WriteThread(CrashReportWriter& report, int32_t number, bool hasCrashed)
{
    report.AddMessage(Field::kThread,
                      [=](CrashReportWriter& thread)
                      {
                          thread.AddNumber(Field::kThreadNumber, uint64_t(number));
                          thread.AddNumber(Field::kThreadHasCrashed, hasCrashed);
                          for (int i = 0; i < s_Backtrace.count; ++i)
                              thread.AddNumber(Field::kThreadFrame, uint64_t(s_Backtrace.frames[i]));
                      });
}

/// Returns false when it doesn't answer.
bool AskForBacktrace(pid_t thread)
{
    constexpr timespec kMillisecond = {0, 1000000};
    constexpr int kMostToBegin = 100, kMostToEnd = 1000; // in milliseconds
    s_AskedThread = thread;
    if (syscall(SYS_tgkill, getpid(), thread, GetBacktraceSignal()) != 0)
        return false;
    for (int i = 0; i < kMostToEnd && s_AskedThread != kNobody; ++i)
    {
        nanosleep(&kMillisecond, nullptr);
        pid_t asked = thread;
        if (i >= kMostToBegin && s_AskedThread.compare_exchange_strong(asked, kNobody))
            return false;
    }
    return s_AskedThread == kNobody;
}

void WriteOtherThreads(CrashReportWriter& report)
{
    const int folder = open("/proc/self/task", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0)
        return;
    const pid_t self = GetThreadNumber();
    alignas(dirent64) char entries[4096];
    int32_t number = 0;
    for (long size; (size = syscall(SYS_getdents64, folder, entries, sizeof(entries))) > 0;)
    {
        for (long at = 0; at < size;)
        {
            const auto* entry = reinterpret_cast<const dirent64*>(entries + at);
            at += entry->d_reclen;
            pid_t thread = 0;
            for (const char* digit = entry->d_name; *digit >= '0' && *digit <= '9'; ++digit)
                thread = thread * 10 + (*digit - '0');
            if (thread == 0 || thread == self)
                continue;
            if (AskForBacktrace(thread))
                WriteThread(report, ++number, false);
        }
    }
    close(folder);
}

// --- Images, as the system has mapped them ---

struct Mapping
{
    uint64_t begin = 0;
    uint64_t end = 0;
    char path[PATH_MAX] = {};
};

/// The identifier that the linker has put into the image, as digits; empty when there is none.
size_t FindBuildID(const Mapping& image, char (&digits)[64])
{
    const auto* header = reinterpret_cast<const ElfW(Ehdr)*>(image.begin);
    if (memcmp(header->e_ident, ELFMAG, SELFMAG) != 0)
        return 0;
    const auto* segments = reinterpret_cast<const ElfW(Phdr)*>(image.begin + header->e_phoff);
    for (int i = 0; i < header->e_phnum; ++i)
    {
        if (segments[i].p_type != PT_NOTE)
            continue;
        // An image that was not built to lie anywhere has its addresses written in it.
        const uint64_t base = header->e_type == ET_DYN ? image.begin : 0;
        const char* note = reinterpret_cast<const char*>(base + segments[i].p_vaddr);
        for (const char* end = note + segments[i].p_memsz; note + sizeof(ElfW(Nhdr)) <= end;)
        {
            const auto* head = reinterpret_cast<const ElfW(Nhdr)*>(note);
            const char* name = note + sizeof(*head);
            const auto* bytes = reinterpret_cast<const uint8_t*>(name + ((head->n_namesz + 3) & ~3U));
            note = reinterpret_cast<const char*>(bytes) + ((head->n_descsz + 3) & ~3U);
            if (head->n_type != NT_GNU_BUILD_ID || memcmp(name, "GNU", 4) != 0)
                continue;
            size_t size = 0;
            for (uint32_t byte = 0; byte < head->n_descsz && size + 2 <= sizeof(digits); ++byte)
            {
                digits[size++] = "0123456789ABCDEF"[bytes[byte] >> 4];
                digits[size++] = "0123456789ABCDEF"[bytes[byte] & 15];
            }
            return size;
        }
    }
    return 0;
}

void WriteImage(CrashReportWriter& report, const Mapping& image)
{
    if (image.path[0] != '/')
        return;
    char digits[64];
    const size_t digitCount = FindBuildID(image, digits);
    report.AddMessage(Field::kImage,
                      [&](CrashReportWriter& writer)
                      {
                          writer.AddNumber(Field::kImageBase, image.begin);
                          writer.AddNumber(Field::kImageSize, image.end - image.begin);
                          writer.AddText(Field::kImageName, image.path);
                          writer.AddText(Field::kImageUUID, {digits, digitCount});
                      });
}

/// "7f12a000-7f12b000 r-xp 00001000 08:01 1234   /usr/lib/libfoo.so"
bool ParseMapping(const char* line, Mapping& mapping)
{
    const auto readHex = [&line]
    {
        uint64_t value = 0;
        for (;; ++line)
        {
            if (*line >= '0' && *line <= '9')
                value = value * 16 + (*line - '0');
            else if (*line >= 'a' && *line <= 'f')
                value = value * 16 + (*line - 'a' + 10);
            else
                return value;
        }
    };
    mapping.begin = readHex();
    ++line;
    mapping.end = readHex();
    const bool isReadable = line[1] == 'r';
    const char* path = strchr(line, '/');
    mapping.path[0] = 0;
    if (path)
        strncpy(mapping.path, path, sizeof(mapping.path) - 1);
    return isReadable;
}

void WriteImages(CrashReportWriter& report)
{
    const int maps = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    if (maps < 0)
        return;
    static char s_Line[PATH_MAX + 128];
    static Mapping s_Image, s_Next; // an image has a mapping for each of its parts
    size_t length = 0;
    for (char character; read(maps, &character, 1) == 1;)
    {
        if (character != '\n')
        {
            if (length < sizeof(s_Line) - 1)
                s_Line[length++] = character;
            continue;
        }
        s_Line[length] = 0;
        length = 0;
        const bool isReadable = ParseMapping(s_Line, s_Next);
        if (s_Next.path[0] && strcmp(s_Next.path, s_Image.path) == 0)
        {
            s_Image.end = s_Next.end;
            continue;
        }
        if (!s_Next.path[0] || !isReadable)
            continue;
        WriteImage(report, s_Image);
        s_Image = s_Next;
    }
    WriteImage(report, s_Image);
    close(maps);
}

// --- The crash ---

std::string_view GetSignalName(int signal)
{
    switch (signal)
    {
    case SIGSEGV:
        return "SIGSEGV";
    case SIGBUS:
        return "SIGBUS";
    case SIGILL:
        return "SIGILL";
    case SIGFPE:
        return "SIGFPE";
    case SIGTRAP:
        return "SIGTRAP";
    }
    return "SIGABRT";
}

std::string_view GetSignalCode(const siginfo_t& info)
{
    if (info.si_code <= 0)
        return "SI_USER";
    if (info.si_signo == SIGSEGV)
        return info.si_code == SEGV_ACCERR ? "SEGV_ACCERR" : "SEGV_MAPERR";
    if (info.si_signo == SIGFPE)
        return info.si_code == FPE_INTDIV ? "FPE_INTDIV" : "FPE_FLTINV";
    return "";
}

void WriteLog(const siginfo_t& info)
{
    using namespace std::literals;
    for (const std::string_view text :
         {"Crashed: "sv, GetSignalName(info.si_signo), " "sv, GetSignalCode(info), "\n"sv})
        if (write(STDERR_FILENO, text.data(), text.size()) < 0)
            return;
    Host::WriteBacktrace(STDERR_FILENO, s_Backtrace.frames, s_Backtrace.count);
}

void WriteReport(const siginfo_t& info)
{
    const int file = s_ReportFile[0] ? open(s_ReportFile, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600) : -1;
    if (file < 0)
        return;
    {
        CrashReportWriter report(file);
        report.AddMessage(Field::kSignal,
                          [&](CrashReportWriter& signal)
                          {
                              signal.AddText(Field::kSignalName, GetSignalName(info.si_signo));
                              signal.AddText(Field::kSignalCode, GetSignalCode(info));
                              signal.AddNumber(Field::kSignalAddress, info.si_code > 0 ? uint64_t(info.si_addr) : 0);
                          });
        WriteThread(report, 0, true);
        WriteOtherThreads(report);
        WriteImages(report);
    }
    close(file);
    if (s_Callback)
        s_Callback(s_ReportFile);
}

const struct sigaction& GetPrevious(int signal)
{
    int index = 0;
    while (kSignals[index] != signal)
        ++index;
    return s_Previous[index];
}

void OnCrash(int signal, siginfo_t* info, void* context)
{
    // A script that follows a null reference goes on with an exception. Some machines throw it from in there.
    const struct sigaction& previous = GetPrevious(signal);
    if ((previous.sa_flags & SA_SIGINFO) && previous.sa_sigaction)
    {
        void* const instruction = GetInstruction(context);
        previous.sa_sigaction(signal, info, context);
        if (GetInstruction(context) != instruction)
            return;
    }

    static std::atomic<pid_t> s_Writer;
    const pid_t self = GetThreadNumber();
    pid_t writer = 0;
    if (!s_Writer.compare_exchange_strong(writer, self))
    {
        while (writer != self)
            pause();               // another thread was first, and ends the process soon
        ::signal(signal, SIG_DFL); // the report itself has failed
        return;
    }
    CaptureInterrupted(context);
    WriteLog(*info);
    WriteReport(*info);
    ::signal(signal, SIG_DFL);
    if (info->si_code <= 0)
        raise(signal); // otherwise the same instruction brings it again
}

/// Returns an empty text, or the reason for the failure.
std::string Describe(bool succeeded)
{
    return succeeded ? std::string() : std::string(strerror(errno));
}
} // namespace

Host::CrashReporter::CrashReporter(std::string folder)
    : m_Folder(std::move(folder))
    , m_LiveReport(m_Folder + "/live_report.crash")
    , m_PendingReport(m_Folder + "/pending_report.crash")
{
    // A live report is there only if its run has crashed.
    rename(m_LiveReport.c_str(), m_PendingReport.c_str());
}

bool Host::CrashReporter::CatchCrashes()
{
    static const bool s_IsCatching = []
    {
        CaptureBacktrace(s_Backtrace.frames, kMaximumFrames); // the first call loads a library
        const stack_t stack = {.ss_sp = s_Stack, .ss_flags = 0, .ss_size = sizeof(s_Stack)};
        bool isCatching = sigaltstack(&stack, nullptr) == 0;
        struct sigaction action = {};
        action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER; // an exception may leave the handler
        action.sa_sigaction = &OnCrash;
        for (size_t i = 0; i < std::size(kSignals); ++i)
            isCatching = sigaction(kSignals[i], &action, &s_Previous[i]) == 0 && isCatching;
        action.sa_sigaction = &OnBacktraceSignal;
        action.sa_flags = SA_SIGINFO | SA_RESTART;
        return sigaction(GetBacktraceSignal(), &action, nullptr) == 0 && isCatching;
    }();
    return s_IsCatching;
}

std::string Host::CrashReporter::Enable(PostCrashCallback callback)
{
    std::error_code error;
    std::filesystem::create_directories(m_Folder, error);
    if (error)
        return error.message();
    if (m_LiveReport.size() >= sizeof(s_ReportFile))
        return strerror(ENAMETOOLONG);
    strcpy(s_ReportFile, m_LiveReport.c_str());
    s_Callback = callback;
    return Describe(CatchCrashes());
}

bool Host::CrashReporter::HasPendingReport() const
{
    return access(m_PendingReport.c_str(), F_OK) == 0;
}

bool Host::CrashReporter::LoadPendingReport(std::string& report, std::string& error) const
{
    std::ifstream file(m_PendingReport, std::ios::binary);
    error = Describe(bool(file));
    report.assign(std::istreambuf_iterator<char>(file), {});
    return error.empty();
}

bool Host::CrashReporter::PurgePendingReport(std::string& error) const
{
    error = Describe(unlink(m_PendingReport.c_str()) == 0);
    return error.empty();
}
