/*
 * Checks what a game object holds after components are added by name, by class or at its creation,
 * and which message explains a refusal. Small test classes and a table of requirements stand for
 * native components, while the script classes come from the test scripts. The fixture registers
 * both, and its helper Add turns each attempt into one string, either the list of components in
 * their order or the error. The tests thus compare order, number and wording at once. CapturedLog
 * shows what went to the log instead.
 */
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/TestClass.h"

#include <gtest/gtest.h>

namespace
{
// An abstract class with two concrete ones below it. Wagon requires Wheel, which cannot be made
// itself, so the error has to name RoundWheel and SquareWheel as the choices.
ABSTRACT_TEST_CLASS(Wheel, Component, 5501)
TEST_CLASS(RoundWheel, Wheel, 5502)
TEST_CLASS(SquareWheel, Wheel, 5503)
TEST_CLASS(Axle, Component, 5504)
TEST_CLASS(Box, Component, 5505)
TEST_CLASS(Cart, Component, 5506)
TEST_CLASS(Wagon, Component, 5507)
TEST_CLASS(FrameTransform, Transform, 5508)
// Stand-ins under the names of real classes, which live in modules.
TEST_CLASS(Joint2D, Component, 5510)
TEST_CLASS(OffMeshLink, Component, 5511)

constexpr ComponentRequirement kRequirements[] = {
    {"Cart", "Axle"}, {"Cart", "Box"}, {"Box", "Axle"}, {"Axle", "Cart"}, {"Wagon", "Wheel"}};

struct AddComponentTest : testing::Test, ScriptingSystem
{
    AddComponentTest()
    {
        // Static, so that each test hands over the same module object and it outlives the fixture.
        // Its requirements run in a circle on purpose: Cart needs Axle and Axle needs Cart, which
        // must not recurse without end.
        static Module module{.requirements = kRequirements};
        ModuleCallbacks::Get().AddModule(module);
        // The tests name these classes without their namespace, as in "Train", and need a script
        // for each. Tracer is left out, since its test begins without one.
        for (const char* name : {"Game.Engine", "Game.SteamEngine", "Game.Locomotive", "Game.Train", "Game.Signal"})
            GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass(name));
    }

    /// The names of all components, or why it may not be.
    static std::string Add(GameObject& gameObject, const char* name)
    {
        core::string error;
        const bool isAdded = AddComponentByName(gameObject, name, &error);
        // Success and an empty error must go together: a refusal without a reason fails here, and
        // so does a reason after success.
        EXPECT_EQ(isAdded, error.empty());
        return isAdded ? List(gameObject) : std::string(error.c_str());
    }
    static std::string List(const GameObject& gameObject)
    {
        std::string names;
        for (const Component& component : gameObject.GetComponents())
        {
            // All scripts share the native type MonoBehaviour, so their own class name is listed
            // instead. A space follows every name, the last one too, hence the space at the end of
            // the expected strings.
            const MonoBehaviour* script = dynamic_object_cast<MonoBehaviour>(const_cast<Component*>(&component));
            names += std::string(script ? script->GetScriptClassName().c_str() : component.GetType().className) + " ";
        }
        return names;
    }

    CapturedLog log;
};
} // namespace

TEST_F(AddComponentTest, RequiredComponentsComeFirstAndOnce)
{
    // The cases run in turn on one game object, so their order matters. Wagon is refused while
    // there is no wheel, and accepted once SquareWheel is on. For Cart, Axle comes first, its own
    // need for Cart being met by the Cart under way; then Box, which finds its Axle; then Cart
    // itself.
    const struct
    {
        const char* name;
        const char* expected;
    } kCases[] = {
        {"QuarnEngine.Cart", "Transform Axle Box Cart "},
        {"Cart", "Can't add component 'Cart' to It because such a component is already added to the game object!"},
        {"Transform",
         "Can't add component 'Transform' to It because such a component is already added to the game object!"},
        {"Wagon", "Adding component failed. Add required component of type 'RoundWheel' or 'SquareWheel' to the game "
                  "object 'It' first."},
        {"Wheel", "Cannot add component of type 'Wheel' because it is abstract. Add component of type that is derived "
                  "from 'Wheel' instead."},
        {"SquareWheel", "Transform Axle Box Cart SquareWheel "},
        {"Wagon", "Transform Axle Box Cart SquareWheel Wagon "},
        {"OffMeshLink", "Transform Axle Box Cart SquareWheel Wagon OffMeshLink "},
        {"OffMeshLink", "Transform Axle Box Cart SquareWheel Wagon OffMeshLink OffMeshLink "},
        {"GameObject", "Can't add component because 'GameObject' is not derived from Component."},
        {"QuarnEngine.Nothing", "Can't add component because class 'Nothing' doesn't exist!"},
    };
    GameObject& gameObject = *CreateActiveGameObjectWithComponents("It", {"Transform"});
    for (const auto& [name, expected] : kCases)
        EXPECT_EQ(Add(gameObject, name), expected) << name;

    // The errors above went into the string that Add passes, and none of them may show up in the
    // log as well.
    EXPECT_EQ(log.GetText(), "");
    // At creation there is no error string, so the refusal is logged, and the game object is still
    // made with the rest. ConstantForce brings its Rigidbody, which is listed before it.
    GameObject& other = *CreateGameObjectWithComponents("Other", false, 1, {"Transform", "ConstantForce", "Joint2D"});
    EXPECT_EQ(List(other), "Transform Rigidbody ConstantForce ");
    EXPECT_EQ(log.GetText(), "Can't add component 'Joint2D' to Other because it conflicts with the existing "
                             "'ConstantForce' derived component!\n");
    EXPECT_FALSE(other.IsActive());
    EXPECT_EQ(other.GetTransform()->GetHideFlags(), 1u);
    DestroyObjectHighLevel(&gameObject); // the links leave the navigation's world
}

TEST_F(AddComponentTest, AnotherKindOfTransformTakesOver)
{
    // Starting from Box, the circle of requirements is entered elsewhere: Box needs Axle, Axle
    // needs Cart, and Cart finds both under way. So Cart is added first, then Axle, then Box.
    GameObject& gameObject = *CreateActiveGameObjectWithComponents("It", {"Transform", "Box"});
    GameObject& child = *CreateActiveGameObjectWithComponents("Child", {"Transform"});
    child.GetTransform()->SetParent(gameObject.GetTransform());
    // Moved after the child is attached. The child has no offset of its own, so its world position
    // of (1, 2, 3) at the end shows that the new transform took over both the child and the
    // position.
    gameObject.GetTransform()->SetLocalPosition({1, 2, 3});

    // Acts as if SetParent were running on this transform, when a replacement must be refused. The
    // restriction is lifted before the attempt that should succeed.
    SetObjectExecutionRestrictions(gameObject.GetTransform()->GetInstanceID(), kParentChanges);
    EXPECT_EQ(Add(gameObject, "FrameTransform"),
              "Can't replace the existing Transform with a FrameTransform while executing SetParent.");
    SetObjectExecutionRestrictions(gameObject.GetTransform()->GetInstanceID(), 0);

    EXPECT_EQ(Add(gameObject, "FrameTransform"), "FrameTransform Cart Axle Box ");
    EXPECT_EQ(child.GetTransform()->GetParent(), gameObject.GetTransform());
    EXPECT_EQ(child.GetTransform()->GetPosition(), Vector3f(1, 2, 3));
}

// One Engine is the limit, while a second Locomotive is welcome. The limit counts derived classes:
// SteamEngine serves as the Engine that Train brings otherwise, and it blocks a later Engine, with
// a longer message that names both classes.
TEST_F(AddComponentTest, ScriptsBringTheScriptsTheyRequire)
{
    GameObject& gameObject = *CreateActiveGameObjectWithComponents("It", {"Transform"});
    EXPECT_EQ(Add(gameObject, "Game.Train"), "Transform Engine Locomotive Train ");
    EXPECT_EQ(Add(gameObject, "Engine"), "Can't add 'Engine' to It because a 'Engine' is already added to the game "
                                         "object!");
    EXPECT_EQ(Add(gameObject, "Locomotive"), "Transform Engine Locomotive Train Locomotive ");
    EXPECT_EQ(Add(gameObject, "Signal"), "Can't add script behaviour ''. The script class can't be abstract!");

    GameObject& steamer = *CreateActiveGameObjectWithComponents("Steamer", {"Transform", "SteamEngine", "Train"});
    EXPECT_EQ(List(steamer), "Transform SteamEngine Locomotive Train ");
    EXPECT_EQ(Add(steamer, "Engine"), "Can't add 'Engine' to Steamer because a 'SteamEngine' is already added to the "
                                      "game object!\nA GameObject can only contain one 'Engine' component.");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AddComponentTest, ScriptsMayDestroyWhatIsAdded)
{
    // Static, so that the lambda can read it without a capture. With a capture it would not
    // convert to the plain function pointer that the internal call needs.
    static const char* s_Doomed;
    const auto call = [](ScriptingObjectPtr receiver, ScriptingStringPtr method)
    {
        Component* component = static_cast<Component*>(GetCachedPtrFromScriptingWrapper(receiver));
        // Other messages of the script pass through here as well, and only Awake may destroy
        // something.
        if (ScriptingStringToCppString(method) == "Awake")
            DestroyObjectImmediate(s_Doomed == core::string_ref("component") ? static_cast<Object*>(component)
                                                                             : component->GetGameObjectPtr());
    };
    scripting_add_internal_call("Game.Tracer::Call",
                                static_cast<void (*)(ScriptingObjectPtr, ScriptingStringPtr)>(call));
    const ScriptingClassPtr tracer = FindGameClass("Game.Tracer");

    GameObject* gameObject = CreateActiveGameObjectWithComponents("It", {"Transform"});
    s_Doomed = "component";
    // The component is gone before the call returns, so the answer must be null and not a dangling
    // pointer. The game object itself survives with its Transform.
    EXPECT_EQ(gameObject->AddComponentInternal(&MonoBehaviour::GetClassType(), tracer), nullptr);
    EXPECT_EQ(List(*gameObject), "Transform ");

    // The creation below finds the class by name, which takes a script. The call above passed the
    // class itself.
    GetMonoScriptManager().CreateMonoScriptForClass(tracer);
    s_Doomed = "game object";
    // Tracer destroys the game object while Box is still to be added, so the creation has to stop
    // there and return null.
    EXPECT_EQ(CreateActiveGameObjectWithComponents("Other", {"Transform", "Tracer", "Box"}), nullptr);
}
