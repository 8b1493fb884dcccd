#include "Runtime/Mono/MonoBehaviour.h"
#include "GameData/Scene.h"
#include "Modules/Physics2D/Contacts/CollisionMessages2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Modules/AnimationModuleInterface.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/PhysicsScenes.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/ScriptingSystem.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <random>

namespace
{
MessageIdentifier s_OnGhost("OnGhost", kMessageToScripts, "Ghost"); // a class that this build lacks

std::string s_Trace;
/// What a script does in one of its methods: by "name.Method".
std::map<std::string, std::function<void()>> s_Actions;
// While this is set it gets the calls instead: nothing is traced and no action runs.
std::function<void(MonoBehaviour&, const std::string&)> s_OnAnyCall;

/// Every method of the script "Game.Tracer" ends here.
void OnTracerCall(ScriptingObjectPtr receiver, ScriptingStringPtr method)
{
    const std::string methodName(ScriptingStringToCppString(method));
    // Found through the script object, so the native object must still exist whenever one of its
    // methods is called, OnDestroy included.
    Object* object = GetCachedPtrFromScriptingWrapper(receiver);
    if (s_OnAnyCall)
    {
        s_OnAnyCall(static_cast<MonoBehaviour&>(*object), methodName);
        return;
    }
    const std::string event = object->GetName() + ("." + methodName);
    // Written before the action runs, so calls that the action causes come after the one that
    // caused them. The name was copied into `event` beforehand, because the action may destroy the
    // object.
    s_Trace += event + " ";
    if (const auto action = s_Actions.find(event); action != s_Actions.end())
        action->second();
}

// Tests describe objects with Add, then call LoadScene once and play frames. Add only changes the
// file in memory, so it has no effect on a scene already loaded.
struct MonoBehaviourTest : testing::Test, ScriptingSystem
{
    MonoBehaviourTest()
    {
        s_Trace.clear();
        s_Actions.clear();
        // These three are global, so each test has to start by clearing what the one before has
        // left.
        s_OnAnyCall = nullptr;
        scripting_add_internal_call("Game.Tracer::Call", &OnTracerCall);
        GetTimeManager().SetCaptureDeltaTime(0.02F);
    }

    // Uses whatever `script` is at the time of the call, so a test can assign another script
    // between two calls. The object's own switch and the component's are separate: an inactive
    // object does not even get Awake, a disabled component gets Awake but not OnEnable.
    void Add(const char* name, bool isActive = true, bool isEnabled = true, GameData::GameObjectRef parent = {})
    {
        const GameData::GameObjectRef added =
            GameData::AddGameObject(file, name, {.parent = parent, .isActive = isActive});
        const GameData::ObjectRef component =
            GameData::AddScriptComponent(file, added, script, {GameData::Int("number", 0)});
        file[component]["m_Enabled"] = isEnabled;
    }
    void LoadScene()
    {
        file.typeTrees = true;
        folder.Write("scene", file.Bytes());
        // A failed assertion leaves only this helper, not the test that called it.
        ASSERT_TRUE(GameObjectSystem::LoadScene("scene"));
    }
    // Keeps the order of a frame: Start for those that wait for it, then Update, delayed calls and
    // LateUpdate. Tests that need only a part of it call the managers themselves.
    static void Frame()
    {
        GetTimeManager().Update(0);
        GetDelayedCallManager().Update(kRunStartupFrame);
        GetBehaviourManager().Update();
        GetDelayedCallManager().Update(kRunDynamicFrameRate);
        GetLateBehaviourManager().Update();
    }
    // The object must exist and have a behaviour, since the result is dereferenced unchecked.
    static MonoBehaviour& Find(const char* name) { return *FindGameObject(name).GetComponent<MonoBehaviour>(); }
    static std::string TakeTrace() { return std::exchange(s_Trace, ""); }

    GameData::SerializedFile file;
    // Initialized from `file`, so it must stay declared after it.
    GameData::ObjectRef script = file.Add(GameData::MonoScript("Tracer", "Game"));
    CapturedLog log;
};
} // namespace

TEST_F(MonoBehaviourTest, LivesItsLifeInOrder)
{
    Add("a");
    Add("off", false);
    Add("idle", true, false);
    LoadScene();
    EXPECT_EQ(TakeTrace(), "a.Awake a.OnEnable idle.Awake ");
    Frame();
    EXPECT_EQ(TakeTrace(), "a.Start a.Update a.LateUpdate ");
    Find("idle").SetEnabled(true);
    EXPECT_EQ(TakeTrace(), "idle.OnEnable ");
    Frame();
    // Start was held back until the component was enabled, and still comes before its first
    // Update.
    EXPECT_EQ(TakeTrace(), "idle.Start a.Update idle.Update a.LateUpdate idle.LateUpdate ");

    FindGameObject("a").SetActive(false);
    FindGameObject("a").SetActive(true);
    EXPECT_EQ(TakeTrace(), "a.OnDisable a.OnEnable ");
    Frame();
    // Switching off and on puts a behaviour behind the others: idle now comes before a. Start is
    // not repeated.
    EXPECT_EQ(TakeTrace(), "idle.Update a.Update idle.LateUpdate a.LateUpdate ");

    for (const char* name : {"a", "off"}) // whoever never was awake hears nothing
        DestroyObjectImmediate(&FindGameObject(name));
    EXPECT_EQ(TakeTrace(), "a.OnDisable a.OnDestroy ");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(MonoBehaviourTest, WakesByItsExecutionOrderWhereverItLiesInTheFile)
{
    Add("guest");
    // Only host gets the execution order -5, as guest was added with the former script. The lower
    // order goes first even though host lies later in the file.
    script = file.Add(GameData::MonoScript("DrawingTracer", "Game", "Game.dll", -5));
    Add("host");
    LoadScene();
    EXPECT_EQ(TakeTrace(), "host.Awake host.OnEnable guest.Awake guest.OnEnable ");
    Frame();
    EXPECT_EQ(TakeTrace(), "host.Start guest.Start host.Update guest.Update host.LateUpdate guest.LateUpdate ");
}

TEST_F(MonoBehaviourTest, ScriptsMayInterfereAtAnyPoint)
{
    for (const char* name : {"shy", "gone", "late", "end"})
        Add(name);
    // Each object interferes at a different stage: in Awake, OnEnable, Start and Update.
    s_Actions["shy.Awake"] = [] { Find("shy").SetEnabled(false); };
    s_Actions["gone.OnEnable"] = [] { DestroyObjectImmediate(&FindGameObject("gone")); };
    s_Actions["late.Start"] = [] { DestroyObjectImmediate(&Find("late")); };
    s_Actions["end.Update"] = [] { FindGameObject("end").SetActive(false); };
    LoadScene();
    // Disabling in Awake brings OnDisable with no OnEnable before or after it. Destroying in
    // OnEnable still brings OnDisable and OnDestroy, in that order.
    EXPECT_EQ(TakeTrace(), "shy.Awake shy.OnDisable gone.Awake gone.OnEnable gone.OnDisable gone.OnDestroy "
                           "late.Awake late.OnEnable end.Awake end.OnEnable ");
    Frame();
    // The second frame shows that nobody is called any more after being disabled, destroyed or
    // deactivated.
    Frame();
    // Neither late.Update nor end.LateUpdate appears: what a method did to its behaviour counts at
    // once, within the same frame.
    EXPECT_EQ(TakeTrace(), "late.Start late.OnDisable late.OnDestroy end.Start end.Update end.OnDisable ");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(MonoBehaviourTest, HearsNoUpdateOnceItsStartHasDisabledIt)
{
    Add("maker");
    Add("made", false);
    s_Actions["maker.Start"] = [] { FindGameObject("made").SetActive(true); }; // so it starts where it is updated
    s_Actions["made.Start"] = [] { Find("made").SetEnabled(false); };
    LoadScene();
    TakeTrace();
    Frame();
    // made wakes inside maker.Start, and its own Start comes only when its turn to update does.
    // Having disabled itself there, it gets neither Update nor LateUpdate.
    EXPECT_EQ(TakeTrace(), "maker.Start made.Awake made.OnEnable maker.Update made.Start made.OnDisable "
                           "maker.LateUpdate ");
}

/// Or else it would answer each call twice, after it has asked for them in OnEnable.
TEST_F(MonoBehaviourTest, IsEnabledOnceThoughAwakeSwitchesItOffAndOn)
{
    Add("torn");
    s_Actions["torn.Awake"] = []
    {
        FindGameObject("torn").SetActive(false);
        FindGameObject("torn").SetActive(true);
    };
    LoadScene();
    // OnEnable came from the switching inside Awake, so the loading that goes on afterwards must
    // not send another.
    EXPECT_EQ(TakeTrace(), "torn.Awake torn.OnDisable torn.OnEnable ");
}

/// As scripts do that make a portrait of themselves.
TEST_F(MonoBehaviourTest, IsNotStartedByACameraThatItsAwakeHasRender)
{
    script = file.Add(GameData::MonoScript("DrawingTracer", "Game"));
    Add("painter");
    s_Actions["painter.Awake"] = [] { GetRenderManager().InvokeOnRenderObject(); };
    LoadScene();
    // No frame has been played, so it is this rendering that makes Start come first. The one
    // inside Awake leaves no word in the trace, as the script was not enabled yet.
    GetRenderManager().InvokeOnRenderObject();
    EXPECT_EQ(TakeTrace(), "painter.Awake painter.OnEnable painter.Start painter.OnRenderObject ");
}

TEST_F(MonoBehaviourTest, StartsThoughItWasDisabledForAMoment)
{
    Add("stubborn");
    // Enables itself again while it is being disabled, at a time when its Start is still due. That
    // must neither lose the Start nor double it.
    s_Actions["stubborn.OnDisable"] = [] { Find("stubborn").SetEnabled(true); };
    LoadScene();
    Find("stubborn").SetEnabled(false);
    GetTimeManager().Update(0);
    // Only the startup calls are run, so no Update gets into the trace.
    GetDelayedCallManager().Update(kRunStartupFrame);
    EXPECT_EQ(TakeTrace(), "stubborn.Awake stubborn.OnEnable stubborn.OnDisable stubborn.OnEnable stubborn.Start ");
}

TEST_F(MonoBehaviourTest, AnswersMessagesOfTheEngine)
{
    // The message needs a physics module that turns a collision into a script object. This one
    // returns a plain object and ignores the collision, so no physics world is needed.
    struct : Physics2DModuleInterface
    {
        uint32_t CreatePhysicsScene() override { return 0; }
        void ReleasePhysicsScene(uint32_t) override {}
        uint32_t GetDefaultPhysicsScene() const override { return 0; }
        ScriptingObjectPtr ConvertCollision2DForScript(const CollisionPair2D&) override
        {
            return scripting_object_new(GetCommonScriptingClasses().object);
        }
    } physics;
    SetPhysics2DModuleInterface(&physics);

    GameObject& gameObject = *CreateActiveGameObjectWithComponents("ear", {"Transform"});
    MonoBehaviour& ear = static_cast<MonoBehaviour&>(
        *gameObject.AddComponentInternal(&MonoBehaviour::GetClassType(), FindGameClass("Game.Ear")));
    for (const bool isEnabled : {true, false})
    {
        ear.SetEnabled(isEnabled);
        gameObject.SendMessage(kOnJointBreak, MessageArgument(2.5F));
        gameObject.SendMessage(kOnAnimatorIK, MessageArgument(3));
        gameObject.SendMessage(kOnParticleTrigger, MessageArgument());
        // The stub never looks at the pair, so any address can stand in for it.
        gameObject.SendMessage(GetCollisionMessage2D(CollisionPair2D::kEntered, false),
                               MessageArgument(GetValueType(kCollision2DType), &physics));
        s_Trace += "| ";
    }
    // Taken out before `physics` goes out of scope, or the engine would keep a pointer to a dead
    // object.
    SetPhysics2DModuleInterface(nullptr);
    // The 25 stands for the 2.5 that was sent. After the second bar only OnAnimatorIK is lacking:
    // a disabled behaviour still hears about joints, particles and collisions.
    EXPECT_EQ(TakeTrace(), "ear.OnJointBreak25 ear.OnAnimatorIK3 ear.OnParticleTrigger ear.Hit | "
                           "ear.OnJointBreak25 ear.OnParticleTrigger ear.Hit | ");

    // The object is given as its own partner in the collision, which is why its name also ends the
    // first word of the trace.
    gameObject.SendMessage(kOnParticleCollision, MessageArgument(&gameObject));
    Frame();
    Frame();
    EXPECT_EQ(TakeTrace(), "ear.Hearsear ear.Remembers ");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(MonoBehaviourTest, MethodsThatDoNotFitTheirMessageAreNeverCalled)
{
    GameObject& gameObject = *CreateActiveGameObjectWithComponents("misfit", {"Transform"});
    const MonoBehaviour& misfit = static_cast<MonoBehaviour&>(
        *gameObject.AddComponentInternal(&MonoBehaviour::GetClassType(), FindGameClass("Game.Misfit")));
    // No message has been sent yet: the methods are checked when the behaviour is added, and each
    // misfit is reported by name.
    EXPECT_EQ(log.GetText(), "Script error (Misfit): Update() can not be a coroutine.\n"
                             "Script error (Misfit): Awake() can not take parameters.\n"
                             "Script error (Misfit): OnAudioFilterRead.\n"
                             "The function must have exactly 2 parameters.\nThe function will be ignored.\n"
                             "Script error: OnAnimatorIK\n"
                             "This message parameter has to be of type: int\nThe message will be ignored.\n"
                             "Script error: OnJointBreak\n"
                             "The message must have 0 or 1 parameters.\nThe message will be ignored.\n"
                             "Script error: OnParticleTrigger\n"
                             "The message may not have any parameters.\nThe message will be ignored.\n");
    const dynamic_array<ScriptingMethodPtr>& methods = misfit.GetScriptHost().GetCache()->methods;
    // Methods that do not fit leave an empty slot, so that sending their message finds nothing to
    // call. All slots but one are empty here.
    EXPECT_EQ(std::count(methods.begin(), methods.end(), nullptr), methods.size() - 1);
    // The remaining one takes a parameter of a class that cannot be found, and is kept all the
    // same. Slots of registered messages come after those of the built-in script messages, hence
    // the sum.
    EXPECT_TRUE(methods[kScriptMessageCount + s_OnGhost.GetID()]);
}

namespace
{
// Answers for display 3 alone. The mask 8 is 1 << 3, so it names the same display as DoOnGUI
// accepts.
struct GUIOfThirdDisplay final : FakeGUI
{
    bool DoOnGUI(int32_t display, ObjectGUIState&, int32_t, int32_t, ScriptingMethodPtr, int32_t) override
    {
        return display == 3;
    }
    // Links the behaviour's own list node, so nothing is allocated and the list does not own the
    // behaviour.
    void AddGUIObject(ListNode<MonoBehaviour>& node) override { scripts.PushFront(node); }
    uint32_t GetGUITargetDisplayMask(ScriptingClassPtr) override { return 8; }

    IntrusiveList<MonoBehaviour> scripts;
};

// Counts filters made minus filters destroyed. The pointers it gives out are its own address in
// disguise: good for comparing with null, but never to be used as a filter or DSP.
struct FilteringAudio final : FakeAudio
{
    AudioCustomFilter* CreateCustomFilter(MonoBehaviour&) override
    {
        ++filters;
        return reinterpret_cast<AudioCustomFilter*>(this);
    }
    // Subtracts 1 for a filter and 0 for null, so being asked to destroy nothing does not upset
    // the count.
    void DestroyCustomFilter(AudioCustomFilter* filter) override { filters -= filter != nullptr; }
    SoundKit::DSP* GetCustomFilterDSP(AudioCustomFilter& filter, Object&) override
    {
        return reinterpret_cast<SoundKit::DSP*>(&filter);
    }
    void SetCustomFilterBypass(MonoBehaviour&, bool bypassed) override { isBypassed = bypassed; }

    int filters = 0;
    // Starts as true, so that finding false later proves that the behaviour has switched its
    // filter on.
    bool isBypassed = true;
};
} // namespace

TEST_F(MonoBehaviourTest, ServesCamerasGUIAndSound)
{
    GUIOfThirdDisplay gui;
    FilteringAudio sound;
    GameObject& gameObject = *CreateActiveGameObjectWithComponents("painter", {"Transform", "Camera"});
    const ImageFilters& filters = gameObject.GetComponent<Camera>()->GetRenderLoop().imageFilters;
    const ScriptingClassPtr painterClass = FindGameClass("Game.Painter");
    MonoBehaviour& painter =
        static_cast<MonoBehaviour&>(*gameObject.AddComponentInternal(&MonoBehaviour::GetClassType(), painterClass));
    const auto count = [&](const char* field)
    {
        // Stays -1 if the field is not written, which no counter of calls would give.
        int32_t value = -1;
        scripting_field_get_value(painter.GetScriptHost().GetInstance(),
                                  scripting_class_get_field_from_name(painterClass, field), &value);
        return value;
    };

    // Does by hand what rendering would do: calls whoever has registered for it.
    for (MonoBehaviour& script : GetRenderManager().GetOnRenderObjectCallbacks())
        script.CallOnRenderObject();
    EXPECT_EQ(count("renderedObjects"), 1);
    ASSERT_EQ(filters.GetAfterEverything().size(), 1u);
    // The behaviour put its filter on the camera of the same object when it was added; nothing in
    // the test registers it.
    const ImageFilter& filter = filters.GetAfterEverything()[0];
    EXPECT_EQ(filter.queue, ImageFilter::kAfterScaling);
    EXPECT_FALSE(filter.transformsToLDR);
    // Called without source and destination, since only the arrival of the call in the script is
    // counted.
    filter.callback(*filter.component, nullptr, nullptr);
    EXPECT_EQ(count("renderedImages"), 1);
    EXPECT_EQ(gui.scripts.GetFirst(), &painter);
    EXPECT_EQ(painter.GetGUIDisplayMask(), 8u);
    EXPECT_TRUE(painter.CallOnGUI(3, 0, 0));
    EXPECT_NE(painter.GetAudioFilterDSP(gameObject), nullptr);
    EXPECT_FALSE(sound.isBypassed);

    // Disabling takes the behaviour out of the rendering, image filter and GUI lists. The audio
    // filter is merely bypassed and lives on until the object is destroyed, as the count of 0
    // below confirms.
    painter.SetEnabled(false);
    EXPECT_TRUE(GetRenderManager().GetOnRenderObjectCallbacks().IsEmpty());
    EXPECT_TRUE(filters.IsEmpty());
    EXPECT_TRUE(gui.scripts.IsEmpty());
    EXPECT_TRUE(sound.isBypassed);
    DestroyObjectImmediate(&gameObject);
    EXPECT_EQ(sound.filters, 0);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(MonoBehaviourTest, IsSwitchedByAnimations)
{
    // Catches the binding that MonoBehaviour registers, so the test can drive it directly, without
    // an animation.
    struct : AnimationModuleInterface
    {
        void RegisterCustomBinding(const NativeTypeRecord&, uint32_t, const AnimationBindingInterface& custom) override
        {
            binding = &custom;
        }
        const AnimationBindingInterface* binding = nullptr;
    } animation;
    SetAnimationModuleInterface(&animation);
    MonoBehaviour::RegisterAnimationBinding();
    // The module is needed for the registration alone; the binding caught by it is used without it
    // from here on.
    SetAnimationModuleInterface(nullptr);

    Add("lamp");
    LoadScene();
    MonoBehaviour& lamp = Find("lamp");
    GenericBinding generic = {};
    // Only the enabled switch can be animated, so another property name has to be refused.
    EXPECT_FALSE(animation.binding->GenerateBinding("m_Name", false, generic));
    ASSERT_TRUE(animation.binding->GenerateBinding("m_Enabled", false, generic));
    BoundCurve curve = {0, &lamp};
    EXPECT_EQ(animation.binding->BindValue(lamp, generic, curve.propertyIndex), &GetValueType(kBoolType));
    // An animated float becomes a switch: 0.0005 is near enough to zero to mean off, while -1
    // means on although it is negative. Reading gives back exactly 0 or 1, not the value written.
    for (const auto& [value, isEnabled] : {std::pair(0.0005F, false), {-1.0F, true}})
    {
        animation.binding->SetFloatValue(curve, value);
        EXPECT_EQ(lamp.GetEnabled(), isEnabled);
        EXPECT_EQ(animation.binding->GetFloatValue(curve), float(isEnabled));
    }
}

namespace
{
/// Scripts that do anything to each other, in any of their methods, and what each of them has lived through.
struct Chaos
{
    // What one script has been through, by instance ID. It is made at the script's first call, so
    // scripts that never woke have none.
    struct Life
    {
        bool isAwake = false;
        bool hasStarted = false;
        bool isOver = false;
    };

    // Checks one call against the life of its script, then perhaps interferes. The life is brought
    // up to date first, because interfering can cause further calls to the same script before this
    // one returns.
    void OnCall(MonoBehaviour& script, const std::string& method)
    {
        Life& life = lives[script.GetInstanceID()];
        EXPECT_FALSE(life.isOver) << method;
        // Exactly one of the two must hold. A first call to Awake compares false with true and
        // passes; an Update before Awake compares false with false, and a second Awake true with
        // true, and both fail.
        EXPECT_NE(life.isAwake, method == "Awake") << method;
        life.isAwake = true;
        // The exchange runs only for Start, so it marks the first one and fails at the second.
        EXPECT_FALSE(method == "Start" && std::exchange(life.hasStarted, true));
        // Matches LateUpdate as well as Update: both need a Start before them and an active object
        // at the moment of the call.
        EXPECT_TRUE(!method.ends_with("Update") || (life.hasStarted && script.GetGameObject().IsActive()));
        life.isOver = method == "OnDestroy";

        // At most three interferences are nested, and about two calls in three do nothing, or else
        // one call could set off an endless chain.
        if (depth == 3 || random() % 3 != 0)
            return;
        ++depth;
        Interfere();
        --depth;
    }

    template <class T>
    T* PickOne()
    {
        // Searched anew for each pick, since any interference may have destroyed what was found
        // before.
        const dynamic_array<T*> all = FindAllObjects<T>();
        return all.empty() ? nullptr : all[random() % all.size()];
    }

    void Interfere()
    {
        GameObject* gameObject = PickOne<GameObject>();
        MonoBehaviour* script = PickOne<MonoBehaviour>();
        // Clones bring scripts with new instance IDs, so the number of lives is what keeps the
        // scene from growing without limit.
        if (!gameObject || lives.size() > 3000)
            return;
        switch (random() % 10)
        {
        case 0:
            DestroyObjectImmediate(gameObject);
            break;
        case 1:
            DestroyObjectImmediate(script);
            break;
        case 2:
            // Leaves the object alive for now, so that calls can still reach it between the
            // request and its end.
            DestroyObjectDelayed(random() % 2 ? static_cast<Object*>(script) : gameObject, 0);
            break;
        case 3:
        case 4:
            gameObject->SetActive(random() % 2);
            break;
        case 5:
        case 6:
            if (script)
                script->SetEnabled(random() % 2);
            break;
        case 7:
            gameObject->AddComponentInternal(&MonoBehaviour::GetClassType(), scriptClass);
            break;
        case 8:
            CloneObject(*gameObject);
            break;
        default:
            // May pick the object itself or one of its children as the new parent. The pick cannot
            // be null, as at least `gameObject` exists.
            gameObject->GetTransform()->SetParent(PickOne<GameObject>()->GetTransform());
        }
    }

    // A fixed seed makes each run take the same course.
    std::mt19937 random{7};
    ScriptingClassPtr scriptClass;
    std::map<int32_t, Life> lives;
    int depth = 0;
};
} // namespace

TEST_F(MonoBehaviourTest, LivesOrderlyInChaos)
{
    Chaos chaos{.scriptClass = FindGameClass("Game.Tracer")};
    s_OnAnyCall = [&](MonoBehaviour& behaviour, const std::string& method) { chaos.OnCall(behaviour, method); };
    for (int round = 0; round < 40; ++round)
    {
        // Adds four scripts in each of 40 rounds, 160 in all, so the scene fills up again whatever
        // the chaos destroys.
        for (int i = 0; i < 4; ++i)
            if (GameObject* added = CreateActiveGameObjectWithComponents("chaos", {"Transform"}))
                added->AddComponentInternal(&MonoBehaviour::GetClassType(), chaos.scriptClass);
        Frame();
        log.TakeText(); // what may not be done now is refused
    }
    // This is the depth at which OnCall returns early; the calls made during the cleanup are still
    // checked.
    chaos.depth = 3; // nobody interferes any more
    // Picks again after each one, because destroying an object takes its children along and a list
    // made beforehand would go stale.
    while (GameObject* gameObject = chaos.PickOne<GameObject>())
        DestroyObjectImmediate(gameObject);
    // Without this the loop below would also pass if no script had ever been called.
    EXPECT_GT(chaos.lives.size(), 100u);
    for (const auto& [instanceID, life] : chaos.lives)
        EXPECT_TRUE(life.isOver);
}
