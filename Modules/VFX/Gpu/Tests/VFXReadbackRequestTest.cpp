/*
 * Checks that a readback request reports its state correctly and calls back only if it was neither
 * cancelled nor destroyed before its data came.
 */
#include "Modules/VFX/Gpu/VFXReadbackRequest.h"

#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Tests/Support/RenderingSystem.h"

#include <memory>

namespace
{
struct CountedRequest : VFXReadbackRequest
{
    void OnReadback(const AsyncGPUReadbackRequest&) override { ++count; }
    // Static, so that it can still be read after the request is destroyed.
    static inline int count;
};

struct VFXReadbackRequestTest : testing::Test, OffscreenCompute, RenderingSystem
{
    VFXReadbackRequestTest() { CountedRequest::count = 0; }
    ~VFXReadbackRequestTest() override { commands->Release(); }
    void Start()
    {
        // The request is marked before it is recorded, and it counts as busy from then on.
        request->MarkRequested();
        request->Request(*commands, buffer, 8, 4);
        ExecuteCommandBufferNow(*commands, kGraphicsQueue);
        commands->Clear();
    }

    GraphicsBuffer buffer{4, 4, kGfxBufferStructured, kGfxBufferModeImmutable};
    RenderingCommandBuffer* commands = NewWithLabel<RenderingCommandBuffer>(kMemVFX, kMemVFX);
    std::unique_ptr<CountedRequest> request = std::make_unique<CountedRequest>();
};
} // namespace

TEST_F(VFXReadbackRequestTest, TellsWhoStillWaits)
{
    request->Cancel(); // of nothing
    EXPECT_FALSE(request->IsBusy());
    Start();
    AsyncGPUReadbackManager::Get().WaitAllRequests();
    EXPECT_TRUE(request->IsCompleted());
    EXPECT_EQ(CountedRequest::count, 1);
    // Makes the completed request ready for another start.
    request->Reset();

    Start();
    request->Cancel();
    EXPECT_TRUE(request->IsBusy()); // until the data come
    AsyncGPUReadbackManager::Get().WaitAllRequests();
    EXPECT_FALSE(request->IsBusy());

    Start();
    // Destroys the request while its data are on the way. The count must stay at 1, which also
    // proves that the cancelled request before it never called back.
    request.reset();
    AsyncGPUReadbackManager::Get().WaitAllRequests();
    EXPECT_EQ(CountedRequest::count, 1);
}
