/*
 * Checks the parts that lean on the system or convert text: errors, dynamic libraries, UTF-16,
 * thread slots, the clock and memory. An error state keeps the first error it is given, so a test
 * can pass one state through many calls, check it at the end, and must clear it before the next
 * error it expects. The extra text of library errors lies in storage that the states share.
 */
#include "Stavlex/DynamicLibrary.h"
#include "Stavlex/Memory.h"
#include "Stavlex/ThreadLocalStorage.h"
#include "Stavlex/Timer.h"
#include "Stavlex/Unicode.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <string>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

// The first call has no buffer and only measures, counting the final zero; the second fills the
// text. A ? left in the result would show a character that was not written.
static std::string Explain(const Stavlex_ErrorState& state, uint32_t verbosity = 0)
{
    std::string text(Stavlex_ErrorState_Explain(&state, nullptr, 0, verbosity), '?');
    Stavlex_ErrorState_Explain(&state, text.data(), text.size(), verbosity);
    EXPECT_EQ(text.back(), '\0');
    text.pop_back();
    return text;
}

TEST(StavlexErrorState, ExplainsTheFirstError)
{
    Stavlex_ErrorState state = {};
    EXPECT_EQ(Explain(state), "Success (0x00000000)");
    state.Raise(Stavlex_ErrorCode::InvalidPathname, ENOENT);
    // Comes second, so the texts below still name the pathname.
    state.RaiseInvalidArgument();
    EXPECT_EQ(Explain(state), "Invalid pathname (0x05000000) (errno:0x00000002)");
    EXPECT_EQ(Explain(state, 1), "Invalid pathname (0x05000000) - No such file or directory (errno:0x00000002)");
    state = {};
    state.RaiseInvalidArgument();
    EXPECT_EQ(Explain(state, 1), "Invalid argument (0x01000003) <argument name stripped>");
    // A code without a name leaves only the number: 13 characters, or 14 with the final zero. That
    // full size is also reported for the buffer of 5 below, which gets 4 characters and a zero.
    state = {.code = Stavlex_ErrorCode(0x00ABCDEF)};
    EXPECT_EQ(Explain(state), " (0x00abcdef)");

    EXPECT_EQ(Stavlex_ErrorState_Explain(nullptr, nullptr, 0, 0), 1u);
    char narrow[5] = "????";
    EXPECT_EQ(Stavlex_ErrorState_Explain(&state, narrow, 5, 0), 14u);
    EXPECT_STREQ(narrow, " (0x");
}

TEST(StavlexErrorState, KeepsTheLatestSharedText)
{
    Stavlex_ErrorState first = {}, second = {};
    EXPECT_EQ(Stavlex_DynamicLibrary_OpenUtf8("/nowhere/a.so", &first), uint64_t(-100));
    EXPECT_EQ(
        Explain(first).rfind("Failed to open the requested dynamic library (0x06000000) dlerror() = /nowhere/a.so", 0),
        0u);
    const uint64_t program = Stavlex_DynamicLibrary_OpenProgramHandle(&second);
    EXPECT_EQ(Stavlex_DynamicLibrary_GetFunction(program, "getenv", &second), reinterpret_cast<void*>(&getenv));
    // This failure stores its own message, which costs the first state its extra text but not its
    // code.
    EXPECT_EQ(Stavlex_DynamicLibrary_GetFunction(program, "no_such_function", &second), nullptr);
    EXPECT_EQ(second.code, Stavlex_ErrorCode::FunctionNotFound);
    EXPECT_EQ(Explain(first), "Failed to open the requested dynamic library (0x06000000) <lost extra info>");

    // After an error nothing happens any more.
    EXPECT_EQ(Stavlex_DynamicLibrary_GetFunction(program, "getenv", &second), nullptr);
    Stavlex_DynamicLibrary_Close(program);
    Stavlex_DynamicLibrary_Close(kStavlex_DynamicLibrary_Invalid);
}

TEST(StavlexUnicode, ReplacesLoneSurrogates)
{
    // Characters of 1 to 4 bytes, then a high surrogate that takes the A along, a low one that
    // leaves it, and a high one at the end, which must not step over the final zero. One literal
    // is split because the escape would read the A as another hex digit.
    const std::pair<std::u16string, std::string> cases[] = {
        {u"a\u00E9\u20AC\U0001F600", "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
        {{0xD83D, 'A'}, "\xEF\xBF\xBD"},
        {{0xDE00, 'A'},
         "\xEF\xBF\xBD"
         "A"},
        {{'A', 0xD83D}, "A\xEF\xBF\xBD"},
    };
    for (const auto& [units, text] : cases)
        EXPECT_EQ(Stavlex_Utf16ToUtf8(reinterpret_cast<const uint16_t*>(units.c_str())), text);
}

TEST(StavlexThreads, SlotsAndClock)
{
    const Stavlex_TLS_Handle slot = Stavlex_TLS_Alloc();
    // With all 64 bits set, a slot that cuts the value short would be noticed.
    Stavlex_TLS_Set(slot, UINT64_MAX);
    std::thread([slot] { EXPECT_EQ(Stavlex_TLS_Get(slot), 0u); }).join();
    EXPECT_EQ(Stavlex_TLS_Get(slot), UINT64_MAX);
    Stavlex_TLS_Free(slot);

    const uint64_t start = Stavlex_Timer_GetHighPrecisionTimerTicks();
    Stavlex_Timer_WaitForAtLeast(2);
    EXPECT_GE(Stavlex_Timer_GetHighPrecisionTimerTicks(), start + 2000000);
    EXPECT_GE(Stavlex_Timer_GetTimeSinceStartupInSeconds(), 0.002);
}

TEST(StavlexMemory, AlignsBlocks)
{
    // Even an alignment of 8 has to give 16, hence the max below.
    for (size_t alignment = 8; alignment <= 65536; alignment *= 2)
    {
        char* block = static_cast<char*>(Stavlex_Memory_AlignedReallocate(nullptr, 100, alignment));
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % std::max<size_t>(alignment, 16), 0u);
        block[99] = 'x';
        block = static_cast<char*>(Stavlex_Memory_AlignedReallocate(block, 200000, alignment));
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % std::max<size_t>(alignment, 16), 0u);
        EXPECT_EQ(block[99], 'x');
        Stavlex_Memory_AlignedFree(block);
    }
    // A size of 0 still has to give a block, which must be freed like the others.
    void* empty = Stavlex_Memory_Reallocate(Stavlex_Memory_Allocate(0), 0);
    EXPECT_TRUE(empty);
    Stavlex_Memory_Free(empty);
}

TEST(StavlexMemory, MapsPagesAndNoMore)
{
    Stavlex_PageSizeInfo info;
    Stavlex_Memory_GetPageSizeInfo(&info);
    const uint64_t size = info.defaultPageSize;

    Stavlex_ErrorState error = {};
    // The alignment is counted in pages, so 64 means 64 * size bytes.
    const Stavlex_PageAllocation pages = Stavlex_Memory_AllocatePages(size, 3, 64, kStavlex_PageState_Reserved, &error);
    char* const start = static_cast<char*>(pages.address);
    ASSERT_FALSE(error);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(start) % (64 * size), 0u);

    Stavlex_Memory_SetPageState(start, size, 3, kStavlex_PageState_ReadWrite, &error);
    start[0] = 1;
    // Discarding drops the 1 written above, so the page reads as zero once it is accessible again.
    Stavlex_Memory_SetPageState(start, size, 1, kStavlex_PageState_Discarded, &error);
    Stavlex_Memory_SetPageState(start, size, 1, kStavlex_PageState_Read, &error);
    EXPECT_EQ(start[0], 0);
    // A null address is passed over without an error, even with a page size of 5.
    Stavlex_Memory_SetPageState(nullptr, 5, 1, 3, &error);
    Stavlex_Memory_ReleasePages(pages, &error);
    ASSERT_FALSE(error);
    Stavlex_Memory_SetPageState(start, size, 3, kStavlex_PageState_Read, &error);
    EXPECT_EQ(error.code, Stavlex_ErrorCode::InvalidAddressRange);
    EXPECT_EQ(error.nativeCode, ENOMEM);

    // Among the first four rows, each mends the fault the row before reports, which fixes the
    // order of the checks: count, page size, alignment, state. The rest are too large. With pages
    // of 4096 bytes, an alignment of 2^60 pages overflows 64 bits, while 2^50 pages are 2^62
    // bytes, which fit the number but not the address space.
    struct
    {
        uint64_t pageSize, count, alignment;
        uint32_t state;
        Stavlex_ErrorCode code;
    } const cases[] = {
        {1, 0, 0, 3, Stavlex_ErrorCode::InvalidPageCount},
        {1, 1, 0, 3, Stavlex_ErrorCode::InvalidPageSize},
        {size, 1, 3, 3, Stavlex_ErrorCode::UnsupportedAlignment},
        {size, 1, 1, 3, Stavlex_ErrorCode::UnsupportedPageState},
        {size, UINT64_MAX / 2, 2, 4, Stavlex_ErrorCode::OutOfMemory},
        {size, 1, uint64_t(1) << 60, 4, Stavlex_ErrorCode::UnsupportedAlignment},
        {size, uint64_t(1) << 50, 1, 4, Stavlex_ErrorCode::OutOfMemory},
    };
    for (const auto& c : cases)
    {
        error = {};
        EXPECT_EQ(Stavlex_Memory_AllocatePages(c.pageSize, c.count, c.alignment, c.state, &error).address, nullptr);
        EXPECT_EQ(error.code, c.code) << c.pageSize << ' ' << c.count << ' ' << c.alignment << ' ' << c.state;
    }
}
