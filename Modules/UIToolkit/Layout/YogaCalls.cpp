// Layout of the UI toolkit's elements: scripts have the functions of the Yoga library under their own names.

#include "Modules/UIToolkit/Layout/Yoga/Yoga.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Modules/UIToolkit/UIToolkitScriptingClasses.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingInvocation.h"

// Only the library knows what nodes and configurations hold.
struct YGNode
{
};
struct YGConfig
{
};

// A literal and not a constant, so that it joins the literals beside it into one string at compile
// time.
#define YOGA "QuarnEngine.Yoga.Native"

// --- The script object of a node ---

static void SetManagedObject(YGNode* node, ScriptingObjectPtr object)
{
    // A node's context holds either null or a handle made below. YGNodeSetContext isn't among the
    // bound calls, so they give scripts no way to put anything else there, and the cast holds.
    auto* const handle = static_cast<ScriptingGCHandle*>(YGNodeGetContext(node));
    if (handle)
    {
        // A strong handle keeps its object from being collected until it is released.
        handle->ReleaseAndClear();
        DeleteWithLabel(handle, kMemYoga);
    }
    ScriptingGCHandle* next = nullptr;
    // Null stores no handle, which is how FreeNode and ResetNode let go of the object.
    if (object)
    {
        next = NewWithLabel<ScriptingGCHandle>(kMemYoga);
        next->AcquireStrong(object);
    }
    // Written even without a new handle, or the node would keep a pointer to the deleted one.
    YGNodeSetContext(node, next);
}

static ScriptingObjectPtr GetManagedObject(YGNode* node)
{
    const auto* const handle = static_cast<const ScriptingGCHandle*>(YGNodeGetContext(node));
    return handle ? handle->Resolve() : nullptr;
}

static void FreeNode(YGNode* node)
{
    // The pointer to the handle is in the node, so the handle has to go while the node still
    // exists.
    SetManagedObject(node, nullptr);
    YGNodeFree(node);
}

static void ResetNode(YGNode* node)
{
    // A reset gives the node its default values, and the pointer to the handle would be lost with
    // the old ones.
    SetManagedObject(node, nullptr);
    YGNodeReset(node);
}

// --- Elements that know their own size ---

static YGSize YogaMeasureCallback(YGNode* node, float width, YGMeasureMode widthMode, float height,
                                  YGMeasureMode heightMode)
{
    // Stays zero if the script method or the node's object is missing.
    YGSize size = {0.0F, 0.0F};
    ScriptingInvocation invocation(GetUIToolkitScriptingClasses().Yoga_YGNodeMeasureInvoke);
    const ScriptingObjectPtr object = GetManagedObject(node);
    if (!invocation.method || !object)
        return size;
    // The order has to be that of the script method's parameters: the object, each length with its
    // mode, then the place for the answer.
    invocation.AddObject(object);
    invocation.AddFloat(width);
    invocation.AddEnum(widthMode);
    invocation.AddFloat(height);
    invocation.AddEnum(heightMode);
    // The script writes its answer straight into this local, so the pointer is good only until the
    // function returns.
    invocation.AddIntPtr(&size);
    invocation.Invoke();
    return size;
}

// Works as YogaMeasureCallback does, but has no modes to pass and gets a single float back, which
// is 0 without a method or an object.
static float YogaBaselineCallback(YGNode* node, float width, float height)
{
    float baseline = 0.0F;
    ScriptingInvocation invocation(GetUIToolkitScriptingClasses().Yoga_YGNodeBaselineInvoke);
    const ScriptingObjectPtr object = GetManagedObject(node);
    if (!invocation.method || !object)
        return baseline;
    invocation.AddObject(object);
    invocation.AddFloat(width);
    invocation.AddFloat(height);
    invocation.AddIntPtr(&baseline);
    invocation.Invoke();
    return baseline;
}

// --- Memory ---

void InstallYogaAllocator()
{
    static constexpr uint64_t kAlignment = 16;
    static bool s_IsInstalled; // the library takes no new functions once there are nodes
    if (s_IsInstalled)
        return;
    s_IsInstalled = true;
    // The lambdas capture nothing, and so turn into the plain function pointers that the library
    // takes. All four use one label, since a block from the first two may be resized by the third
    // and is freed by the fourth.
    YGSetMemoryFuncs([](size_t size) { return AllocateWithLabel(size, kAlignment, kMemYoga); },
                     [](size_t count, size_t size) { return CallocateWithLabel(count, size, kAlignment, kMemYoga); },
                     [](void* memory, size_t size) { return ReallocateWithLabel(memory, size, kAlignment, kMemYoga); },
                     [](void* memory) { FreeWithLabel(memory, kMemYoga); });
}

// --- The calls ---

void BindYogaCalls()
{
// Binds the library's function itself, without a wrapper: DIRECT(YGNodeNew) gives
// "QuarnEngine.Yoga.Native::YGNodeNew".
#define DIRECT(name) BindInternalCall<&name>(YOGA "::" #name)
    DIRECT(YGNodeNew);
    DIRECT(YGNodeNewWithConfig);
    DIRECT(YGNodeSetConfig);
    DIRECT(YGConfigGetDefault);
    DIRECT(YGConfigNew);
    DIRECT(YGNodeGetInstanceCount);
    DIRECT(YGConfigGetInstanceCount);
    DIRECT(YGConfigSetExperimentalFeatureEnabled);
    DIRECT(YGConfigIsExperimentalFeatureEnabled);
    DIRECT(YGConfigSetUseWebDefaults);
    DIRECT(YGConfigGetUseWebDefaults);
    DIRECT(YGConfigSetPointScaleFactor);
    DIRECT(YGConfigGetPointScaleFactor);
    DIRECT(YGNodeInsertChild);
    DIRECT(YGNodeRemoveChild);
    // Can run script code before it returns, as a layout calls the measure and baseline callbacks
    // of the nodes that have them.
    DIRECT(YGNodeCalculateLayout);
    // Yoga accepts this only for leaf nodes with a measure function.
    DIRECT(YGNodeMarkDirty);
    DIRECT(YGNodeIsDirty);
    DIRECT(YGNodePrint);
    DIRECT(YGNodeCopyStyle);
    DIRECT(YGNodeSetHasNewLayout);
    DIRECT(YGNodeGetHasNewLayout);
    DIRECT(YGNodeStyleSetDirection);
    DIRECT(YGNodeStyleGetDirection);
    DIRECT(YGNodeStyleSetFlexDirection);
    DIRECT(YGNodeStyleGetFlexDirection);
    DIRECT(YGNodeStyleSetJustifyContent);
    DIRECT(YGNodeStyleGetJustifyContent);
    DIRECT(YGNodeStyleSetAlignContent);
    DIRECT(YGNodeStyleGetAlignContent);
    DIRECT(YGNodeStyleSetAlignItems);
    DIRECT(YGNodeStyleGetAlignItems);
    DIRECT(YGNodeStyleSetAlignSelf);
    DIRECT(YGNodeStyleGetAlignSelf);
    DIRECT(YGNodeStyleSetPositionType);
    DIRECT(YGNodeStyleGetPositionType);
    DIRECT(YGNodeStyleSetFlexWrap);
    DIRECT(YGNodeStyleGetFlexWrap);
    DIRECT(YGNodeStyleSetOverflow);
    DIRECT(YGNodeStyleGetOverflow);
    DIRECT(YGNodeStyleSetDisplay);
    DIRECT(YGNodeStyleGetDisplay);
    DIRECT(YGNodeStyleSetFlex);
    DIRECT(YGNodeStyleSetFlexGrow);
    DIRECT(YGNodeStyleGetFlexGrow);
    DIRECT(YGNodeStyleSetFlexShrink);
    DIRECT(YGNodeStyleGetFlexShrink);
    DIRECT(YGNodeStyleSetFlexBasis);
    // The unit is in the function and not in the value: 50 is 50 points in the call above, but
    // half of the parent's size here.
    DIRECT(YGNodeStyleSetFlexBasisPercent);
    DIRECT(YGNodeStyleSetFlexBasisAuto);
    DIRECT(YGNodeGetComputedFlexBasis);
    DIRECT(YGNodeStyleSetWidth);
    DIRECT(YGNodeStyleSetWidthPercent);
    DIRECT(YGNodeStyleSetWidthAuto);
    DIRECT(YGNodeStyleSetHeight);
    DIRECT(YGNodeStyleSetHeightPercent);
    DIRECT(YGNodeStyleSetHeightAuto);
    DIRECT(YGNodeStyleSetMinWidth);
    DIRECT(YGNodeStyleSetMinWidthPercent);
    DIRECT(YGNodeStyleSetMinHeight);
    DIRECT(YGNodeStyleSetMinHeightPercent);
    DIRECT(YGNodeStyleSetMaxWidth);
    DIRECT(YGNodeStyleSetMaxWidthPercent);
    DIRECT(YGNodeStyleSetMaxHeight);
    DIRECT(YGNodeStyleSetMaxHeightPercent);
    DIRECT(YGNodeStyleSetAspectRatio);
    DIRECT(YGNodeStyleGetAspectRatio);
    DIRECT(YGNodeStyleSetPosition);
    DIRECT(YGNodeStyleSetPositionPercent);
    DIRECT(YGNodeStyleSetMargin);
    DIRECT(YGNodeStyleSetMarginPercent);
    DIRECT(YGNodeStyleSetMarginAuto);
    DIRECT(YGNodeStyleSetPadding);
    DIRECT(YGNodeStyleSetPaddingPercent);
    DIRECT(YGNodeStyleSetBorder);
    DIRECT(YGNodeStyleGetBorder);
    // From here on, the results of the last YGNodeCalculateLayout. Styles set after it don't show
    // until the next one.
    DIRECT(YGNodeLayoutGetLeft);
    DIRECT(YGNodeLayoutGetTop);
    DIRECT(YGNodeLayoutGetRight);
    DIRECT(YGNodeLayoutGetBottom);
    DIRECT(YGNodeLayoutGetWidth);
    DIRECT(YGNodeLayoutGetHeight);
    DIRECT(YGNodeLayoutGetMargin);
    DIRECT(YGNodeLayoutGetPadding);
    DIRECT(YGNodeLayoutGetBorder);
    DIRECT(YGNodeLayoutGetDirection);
#undef DIRECT
// These getters return a YGValue, a number with its unit, and their script names end in a suffix,
// as in YGNodeStyleGetWidth_Injected.
#define INJECTED(name) BindInternalCall<&name>(YOGA "::" #name "_Injected")
    INJECTED(YGNodeStyleGetFlexBasis);
    INJECTED(YGNodeStyleGetWidth);
    INJECTED(YGNodeStyleGetHeight);
    INJECTED(YGNodeStyleGetMinWidth);
    INJECTED(YGNodeStyleGetMinHeight);
    INJECTED(YGNodeStyleGetMaxWidth);
    INJECTED(YGNodeStyleGetMaxHeight);
    INJECTED(YGNodeStyleGetPosition);
    INJECTED(YGNodeStyleGetMargin);
    INJECTED(YGNodeStyleGetPadding);
#undef INJECTED
    // A wrapper stands in for the library's function here and in the next call. Bound directly,
    // both would lose the node's handle.
    BindInternalCall<&ResetNode>(YOGA "::YGNodeReset");
    BindInternalCall<&FreeNode>(YOGA "::YGNodeFreeInternal");
    BindInternalCall<&YGConfigFree>(YOGA "::YGConfigFreeInternal");
    BindInternalCall<&SetManagedObject>(YOGA "::YGSetManagedObject");
    // Scripts pass no function: each node gets the same callback, which finds the script object
    // through the context. YGSetManagedObject therefore has to be called before a layout.
    BindInternalCall(YOGA "::YGNodeSetMeasureFunc",
                     [](YGNode* node) { YGNodeSetMeasureFunc(node, &YogaMeasureCallback); });
    BindInternalCall(YOGA "::YGNodeRemoveMeasureFunc", [](YGNode* node) { YGNodeSetMeasureFunc(node, nullptr); });
    BindInternalCall(YOGA "::YGNodeSetBaselineFunc",
                     [](YGNode* node) { YGNodeSetBaselineFunc(node, &YogaBaselineCallback); });
    BindInternalCall(YOGA "::YGNodeRemoveBaselineFunc", [](YGNode* node) { YGNodeSetBaselineFunc(node, nullptr); });
}
