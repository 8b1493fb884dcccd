#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/AssetReference.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Mono/TextAsset.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/Loading/PreloadManagerOperation.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
class Page : public NamedObject
{
    DECLARE_NATIVE_CLASS(Page, NamedObject, 5401)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    dynamic_array<PPtr<Object>> m_Links;
};

template <class TransferFunction>
void Page::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Links, "m_Links");
}
IMPLEMENT_OBJECT_TRANSFER(Page)
REGISTER_NATIVE_CLASS(Page, "Test")

struct UnusedAssetsTest : testing::Test, ScriptingSystem
{
    UnusedAssetsTest() { InitializeJobSystem(); }
    ~UnusedAssetsTest()
    {
        ShutdownJobSystem();
        DestroyJobSystem();
    }
};
} // namespace

TEST_F(UnusedAssetsTest, WhatIsReachedStays)
{
    // A tree of references, and one like it that nobody holds.
    dynamic_array<Page*> pages, loose;
    for (dynamic_array<Page*>* tree : {&pages, &loose})
        for (size_t i = 0; i < 3000; ++i)
        {
            tree->push_back(MakeObject<Page>());
            if (i > 0)
                (*tree)[(i - 1) / 8]->m_Links.push_back(tree->back());
        }
    pages.back()->m_Links.push_back(pages.front());
    const int32_t keptID = pages.back()->GetInstanceID(), looseID = loose[0]->GetInstanceID();
    AddAssetGCRoot(pages.front()->GetInstanceID());
    const AssetReference lonely(MakeObject<Page>()->GetInstanceID());

    // Scripts hold a page, which leads to a lamp, whose script holds a text.
    Page* favourite = MakeObject<Page>();
    const ScriptingClassPtr lampClass = FindGameClass("Game.Lamp");
    GetMonoScriptManager().CreateMonoScriptForClass(lampClass);
    auto* lamp = MakeObject<MonoBehaviour>();
    lamp->GetScriptHost().SetScriptFromClass(lampClass);
    favourite->m_Links.push_back(lamp);
    TextAsset* text = MakeObject<TextAsset>();
    const int32_t textID = text->GetInstanceID();
    const size_t rules = scripting_field_get_offset(scripting_class_get_field_from_name(lampClass, "rules"));
    *reinterpret_cast<ScriptingObjectPtr*>(reinterpret_cast<char*>(lamp->GetScriptHost().GetInstance()) + rules) =
        GetOrCreateScriptingWrapper(text);
    ScriptingInvocation setFavourite(FindGameClass("Game.Counter"), "SetFavourite");
    setFavourite.AddObject(GetOrCreateScriptingWrapper(favourite));
    setFavourite.Invoke();

    UnloadUnusedAssets();
    EXPECT_TRUE(Object::FindLoaded(keptID));
    EXPECT_FALSE(Object::FindLoaded(looseID));
    EXPECT_TRUE(Object::FindLoaded(lonely.GetInstanceID()));
    EXPECT_TRUE(Object::FindLoaded(textID));

    RemoveAssetGCRoot(pages.front()->GetInstanceID());
    ScriptingInvocation forget(FindGameClass("Game.Counter"), "SetFavourite");
    forget.AddObject(nullptr);
    forget.Invoke();
    UnloadUnusedAssets();
    EXPECT_FALSE(Object::FindLoaded(keptID));
    EXPECT_FALSE(Object::FindLoaded(textID));
}

namespace
{
/// Looks at what is in memory, which must stay there meanwhile.
class Inspection final : public PreloadManagerOperation
{
public:
    using PreloadManagerOperation::PreloadManagerOperation;

    void Perform() override { Mutex::AutoLock lock(GetAssetGCMutex()); }
};
} // namespace

TEST_F(UnusedAssetsTest, ScriptsMayWaitForLoadingWhenTheirAssetsGo)
{
    static bool s_HasWaited;
    scripting_add_internal_call(
        "Game.Tracer::Call",
        +[](ScriptingObjectPtr, ScriptingStringPtr)
        {
            auto* inspection = NewWithLabel<Inspection>(kMemDefault, kMemDefault);
            GetPreloadManager().AddToQueue(*inspection);
            GetPreloadManager().WaitForAllAsyncOperationsToComplete();
            s_HasWaited = inspection->IsDone();
            inspection->Release();
        });
    MonoBehaviour* asset = MakeObject<MonoBehaviour>();
    asset->GetScriptHost().SetScriptFromClass(FindGameClass("Game.AssetTracer"));
    asset->ResetAndAwake(true);
    UnloadUnusedAssets();
    EXPECT_TRUE(s_HasWaited);
    DestroyPreloadManager();
}
