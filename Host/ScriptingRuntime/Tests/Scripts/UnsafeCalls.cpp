/*
 * Calls engine internals directly by their script-side names and checks what they do with raw
 * memory, type layouts, pinned arrays, files and pages. The names are strings, so the compiler
 * can't compare the signature written in an InternalCall with the one that the engine has: both
 * must be kept in step by hand. The three checks share no state and may run in any order; the
 * class at the end offers them to the test as static methods.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"

#include <cstring>

// Memory, files and types as scripts reach them that know what they do.

using namespace QuarnEngine;

namespace
{

// Both prefixes rely on the joining of adjacent literals: UNSAFE "Malloc" becomes one name that
// ends in "UnsafeUtility::Malloc".
#define UNSAFE "Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::"
#define STAVLEX "Quarn.Stavlex.LowLevel.Binding::Stavlex_"

void CheckMemory()
{
    static InternalCall<void*(int64_t, int32_t, int32_t)> s_Malloc(UNSAFE "Malloc");
    static InternalCall<void(void*, int32_t)> s_Free(UNSAFE "Free");
    constexpr int32_t kNone = 1, kTemp = 2, kTempJob = 3, kPersistent = 4;
    for (const int32_t allocator : {kTemp, kTempJob, kPersistent})
    {
        // Temporary memory is asked for with alignment 0 and must still come out at a multiple of
        // 16; the other two allocators must honour the 64 they are given.
        void* block = s_Malloc(100, allocator == kTemp ? 0 : 64, allocator);
        Expect(block && uintptr_t(block) % (allocator == kTemp ? 16 : 64) == 0);
        memset(block, 1, 100);
        s_Free(block, allocator);
    }
    Expect(!s_Malloc(100, 0, kNone));

    static InternalCall<void(void*, const void*, int64_t)> s_MemCpy(UNSAFE "MemCpy");
    static InternalCall<void(void*, const void*, int32_t, int32_t)> s_MemCpyReplicate(UNSAFE "MemCpyReplicate");
    static InternalCall<void(void*, int32_t, const void*, int32_t, int32_t, int32_t)> s_MemCpyStride(UNSAFE
                                                                                                     "MemCpyStride");
    // Null pointers are fine as long as nothing is to be copied; a single byte is enough to make
    // the null target an error.
    s_MemCpy(nullptr, nullptr, 0);
    ExpectThrows<System::ArgumentNullException>([] { s_MemCpy(nullptr, "a", 1); });
    for (const int32_t count : {1, 2, 3, 1000})
    {
        // The longest run fills 3 * 1000 bytes, and the one left over stays zero to show a write
        // past the end. With count 2, bytes 0 to 5 hold "abcabc" and byte 6 must still be 0.
        char copies[3001] = {};
        s_MemCpyReplicate(copies, "abc", 3, count);
        bool isRight = copies[3 * count] == 0;
        for (int32_t i = 0; i < count; ++i)
            isRight &= memcmp(copies + 3 * i, "abc", 3) == 0;
        Expect(isRight);
    }
    char letters[] = "......";
    // Copies 2 elements of 1 byte, stepping 3 in the target and 2 in the source: 'a' goes from 0
    // to 0 and 'b' from 2 to 3, and the dots between stay untouched.
    s_MemCpyStride(letters, 3, "a-b-", 2, 1, 2);
    Expect(!strcmp(letters, "a..b.."));
}

struct Plain
{
    int32_t number;
    bool truth;
};
struct WithText
{
    Plain plain;
    String* text;
};
const auto s_Plain = Class<Plain>("Game.Plain").Field("number", &Plain::number).Field("truth", &Plain::truth);
const auto s_WithText =
    Class<WithText>("Game.WithText").Field("plain", &WithText::plain).Field("text", &WithText::text);

/// Describes a field to scripts, as the core library does.
struct FieldInfo : System::Object
{
    // Together with the declaring type this names WithText::text, whose offset CheckTypes asks
    // for.
    std::string GetFieldName() { return "text"; }
    Type* GetDeclaringType() { return Type::Of<WithText>(); }
};
const auto s_FieldInfo = Class<FieldInfo>("Game.FieldInfo")
                             .Method("get_Name", &FieldInfo::GetFieldName)
                             .Method("get_DeclaringType", &FieldInfo::GetDeclaringType);

void CheckTypes()
{
    static InternalCall<int32_t(Type*)> s_SizeOf(UNSAFE "SizeOf");
    static InternalCall<bool(Type*)> s_IsUnmanaged(UNSAFE "IsUnmanaged");
    static InternalCall<int32_t(Type*)> s_GetFlags(UNSAFE "GetScriptingTypeFlags");
    static InternalCall<int32_t(System::Object*)> s_GetOffset(UNSAFE "GetFieldOffsetInStruct");
    // Plain takes 4 + 1 bytes, padded to 8, so the text pointer lies at 8 and the whole is 16
    // bytes long. This holds for 64-bit pointers.
    Expect(s_SizeOf(Type::Of<WithText>()) == 16 && s_GetOffset(New<FieldInfo>()) == 8);
    // One reference to a managed object, here the String, is enough to make a struct managed; the
    // flags below follow the same line.
    Expect(s_IsUnmanaged(Type::Of<Plain>()) && !s_IsUnmanaged(Type::Of<WithText>()));
    Expect(s_GetFlags(Type::Of<Plain>()) == 0 && s_GetFlags(Type::Of<WithText>()) == 1);

    static InternalCall<int32_t*(TrenoxArray*, uint64_t*)> s_Pin(UNSAFE "PinSystemArrayAndGetAddress");
    static InternalCall<void(uint64_t)> s_Release(UNSAFE "ReleaseGCObject");
    auto* numbers = Array<int32_t>::New({5, 6});
    uint64_t handle = 0;
    // The address is that of the first element, so index 1 finds the 6. The handle keeps the array
    // pinned and has to be released afterwards.
    Expect(s_Pin(numbers, &handle)[1] == 6 && handle);
    s_Release(handle);
}

/// A handle is a struct to scripts.
struct FileHandle
{
    uint64_t value = 0;
};
// The engine writes into this through a pointer, so order and sizes of the fields are part of the
// call. A code of 0 means success.
struct ErrorState
{
    uint64_t words[5] = {};
    uint32_t code = 0;
    uint32_t kinds = 0;
};

void CheckFiles()
{
    static InternalCall<void(const char*, uint32_t, ErrorState*, FileHandle*)> s_Open(STAVLEX
                                                                                      "FileIO_SyncOpen_Injected");
    static InternalCall<uint64_t(FileHandle*, uint64_t, const void*, uint64_t, ErrorState*)> s_Write(
        STAVLEX "FileIO_SyncWrite_Injected");
    static InternalCall<uint64_t(FileHandle*, ErrorState*)> s_GetSize(STAVLEX "FileIO_SyncGetFileSize_Injected");
    static InternalCall<void(FileHandle*, ErrorState*)> s_Close(STAVLEX "FileIO_SyncClose_Injected");
    static InternalCall<uint32_t(const ErrorState*, char*, uint32_t, uint32_t)> s_Explain(STAVLEX "ErrorState_Explain");
    constexpr uint32_t kRead = 1, kWrite = 2, kCreate = 8;
    ErrorState error;
    FileHandle file;
    s_Open("notes", kRead | kWrite | kCreate, &error, &file);
    // Three bytes written at offset 2 make a file of 5 bytes. This counts on "notes" not being
    // longer beforehand.
    Expect(s_Write(&file, 2, "abc", 3, &error) == 3 && s_GetSize(&file, &error) == 5);
    s_Close(&file, &error);
    Expect(error.code == 0);
    // error.code was just seen to be 0, so a code found now comes from this call. Nothing was
    // opened, hence no close.
    s_Open("missing/notes", kRead, &error, &file);
    char text[200];
    Expect(error.code != 0 && s_Explain(&error, text, sizeof(text), 0) > 1);

    struct Pages
    {
        char* address = nullptr;
        uint64_t size = 0, count = 0;
    } pages;
    static InternalCall<void(uint64_t, uint64_t, uint64_t, uint32_t, ErrorState*, Pages*)> s_AllocatePages(
        STAVLEX "Memory_AllocatePages_Injected");
    static InternalCall<void(Pages*, ErrorState*)> s_ReleasePages(STAVLEX "Memory_ReleasePages_Injected");
    constexpr uint32_t kReadWrite = 4;
    // A fresh state, as error still carries the failure from above.
    ErrorState noError;
    s_AllocatePages(4096, 3, 1, kReadWrite, &noError, &pages);
    // Touches the last of the 12288 bytes, to show that all three pages can be written and not
    // just the first.
    pages.address[3 * 4096 - 1] = 1;
    Expect(pages.size == 4096 && pages.count == 3);
    s_ReleasePages(&pages, &noError);
    Expect(noError.code == 0);
}

const auto s_UnsafeCalls = Class<void>("Game.UnsafeCalls")
                               .StaticMethod("CheckMemory", &CheckMemory)
                               .StaticMethod("CheckTypes", &CheckTypes)
                               .StaticMethod("CheckFiles", &CheckFiles);

} // namespace
