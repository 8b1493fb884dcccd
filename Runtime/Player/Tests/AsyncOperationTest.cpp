/*
 * Checks whom an asynchronous operation calls when it completes, and when it frees what belongs to
 * the callback. The callback, the cleanup and the destructor each add words to one string, so that
 * a single comparison proves both the number of calls and their order.
 */
#include "Runtime/Player/AsyncOperation.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

#include <string>

namespace
{
// Outlives the single test, so the fixture empties it before each one.
std::string s_Calls;

class Download : public AsyncOperation
{
public:
    using AsyncOperation::AsyncOperation;
    ~Download() { s_Calls += "destroyed "; }
    bool IsDone() const override { return false; }
    float GetProgress() const override { return 0; }
};

void Continue(Object* object, void* userData)
{
    s_Calls += std::string(object->GetName()) + " goes on ";
    // The callback is cleared while it is running. The cleanup must still happen, and only once.
    static_cast<AsyncOperation*>(userData)->ClearCompletionCallback(); // as a stopped coroutine does
}

void Cleanup(void*)
{
    s_Calls += "cleaned up ";
}

struct AsyncOperationTest : testing::Test, ObjectSystem
{
    Object* waiting = MakeObject<TagManager>();
    // Starts with one reference, which each test gives back itself by Release().
    Download* operation = NewWithLabel<Download>(kMemFile, kMemFile);

    AsyncOperationTest()
    {
        s_Calls.clear();
        operation->SetCompletionCallback(&Continue, waiting, operation, &Cleanup);
    }
};
} // namespace

TEST_F(AsyncOperationTest, TellsWhoWaitsOnce)
{
    // The second reference keeps the operation alive past the first Release(), so that the string
    // can be compared before and after its end.
    operation->Retain();
    operation->InvokeCompletionEvent();
    operation->InvokeCompletionEvent();
    operation->Release();
    EXPECT_EQ(s_Calls, "TagManager goes on cleaned up ");
    operation->Release();
    EXPECT_EQ(s_Calls, "TagManager goes on cleaned up destroyed ");
}

TEST_F(AsyncOperationTest, OnlyCleansUpWhenNobodyWaitsAnyMore)
{
    DeleteObjectInternal(waiting);
    operation->InvokeCompletionEvent();
    EXPECT_EQ(s_Calls, "cleaned up ");

    // Nobody at all counts like somebody who was destroyed: there is no call, only the cleanup.
    operation->SetCompletionCallback(&Continue, nullptr, operation, &Cleanup);
    operation->InvokeCompletionEvent();
    EXPECT_EQ(s_Calls, "cleaned up cleaned up ");

    operation->SetCompletionCallback(&Continue, nullptr, operation, &Cleanup);
    operation->Release(); // never done
    // "destroyed" comes before the last "cleaned up" because the destructor of Download runs
    // before that of its base class, which still cleans up.
    EXPECT_EQ(s_Calls, "cleaned up cleaned up destroyed cleaned up ");
}
