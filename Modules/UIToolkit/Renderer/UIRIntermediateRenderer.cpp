/*
 * Puts a node into a camera's render queue whose drawing is left to scripts. The constructor
 * copies the script's data, and AddAsRenderNode copies it again into the memory of the queue's
 * arguments. The callback for adding runs between the two and gets the renderer's own data, so
 * what scripts change there reaches the copy that drawing and cleanup receive. Call does nothing
 * if the runtime is not running or the method is missing.
 */
#include "Modules/UIToolkit/Renderer/UIRIntermediateRenderer.h"

#include "Modules/UIToolkit/UIToolkitScriptingClasses.h"
#include "Runtime/Camera/RenderNodes/RenderNodeCleanup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"

#include <cstring>

static void Call(ScriptingMethodPtr UIToolkitScriptingClasses::*method, void* userData)
{
    if (!IsScriptingRuntimeRunning())
        return;
    const ScopedThreadAttach attach; // cameras may be drawn by other threads
    ScriptingInvocation invocation(GetUIToolkitScriptingClasses().*method);
    if (!invocation.method)
        return;
    invocation.AddIntPtr(userData);
    invocation.Invoke();
}

UIRIntermediateRenderer::UIRIntermediateRenderer(const RenderParams& params, const Matrix4x4f& matrix,
                                                 const AABB& localBounds, uint16_t order, uint32_t callbacks,
                                                 const void* userData, size_t userDataSize)
    : IntermediateRenderer(params, matrix, localBounds, TransformAABB(localBounds, matrix))
    , m_Order(order)
    , m_Callbacks(callbacks)
{
    if (!userData || userDataSize == 0)
        return;
    // The size is rounded up to whole blocks: 20 bytes take two blocks, which are 32 bytes.
    m_UserData.resize((userDataSize + sizeof(UserDataBlock) - 1) / sizeof(UserDataBlock));
    memcpy(m_UserData.data(), userData, userDataSize);
}

int32_t UIRIntermediateRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    if (m_Callbacks & kCallsOnAdd)
        Call(&UIToolkitScriptingClasses::Utility_RaiseRenderNodeAdd, m_UserData.empty() ? nullptr : m_UserData.data());
    void* copy = nullptr;
    if (!m_UserData.empty())
    {
        const size_t size = m_UserData.size() * sizeof(UserDataBlock);
        // This comes before the queue is touched, so a failed allocation leaves no half-filled
        // node behind.
        copy = args.memory.Allocate(uint32_t(size));
        if (!copy)
            return kNoNode;
        memcpy(copy, m_UserData.data(), size);
    }
    // The base class fills in the node first, and the fields set below then replace its values.
    IntermediateRenderer::AddAsRenderNode(queue, args);
    RenderNode& node = queue.GetNode(args.nodeIndex);
    node.drawData = copy;
    node.order = m_Order;
    // Without the callback for drawing, the node still needs a function that can be called.
    node.draw = [](const RenderNodeQueue&, const RenderItem&, uint32_t) {};
    if (m_Callbacks & kCallsOnExecute)
        node.draw = [](const RenderNodeQueue& nodes, const RenderItem& item, uint32_t)
        { Call(&UIToolkitScriptingClasses::Utility_RaiseRenderNodeExecute, nodes.GetNode(item.node).drawData); };
    if (m_Callbacks & kCallsOnCleanup)
        CallWhenCleared(
            args.memory,
            [](void* userData) { Call(&UIToolkitScriptingClasses::Utility_RaiseRenderNodeCleanup, userData); }, copy);
    return int32_t(args.nodeIndex);
}
