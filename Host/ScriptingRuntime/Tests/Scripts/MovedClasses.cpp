/*
 * Registers script classes that carry rename attributes, together with the two static helpers that
 * read those attributes back. Each class gets its attribute through With at registration. A helper
 * searches the attribute records of the type it is given, and on a match fills out parameters with
 * new strings and returns true. When it returns false, the out parameters are untouched.
 */
#include "ScriptClasses/Script.h"

// Classes that have other names than they once had, for tests of whoever reads old data.

using namespace QuarnEngine;

namespace
{

struct MovedFromAttribute : System::Attribute
{
    MovedFromAttribute(const char* oldNameSpace, const char* oldName) : nameSpace(oldNameSpace), name(oldName) {}

    const char* nameSpace;
    const char* name; // null: the same
};

struct ObsoleteAttribute : System::Attribute
{
    explicit ObsoleteAttribute(const char* successorName) : successor(successorName) {}

    const char* successor; // in this assembly and the namespace "Game"
};

struct UpdaterHelpers
{
    // The record's type is compared before make() is called, so other attributes are not built.
    // The first match wins, and null means the type has none.
    template <class A>
    static A* Find(Type* type)
    {
        for (const AttributeRecord& record : type->type->klass->attributes.list)
            if (record.type() == TypeOf<A>())
                return static_cast<A*>(record.make());
        return nullptr;
    }

    // Leaves assembly as the caller passed it, even on success. For Tulip it gives the namespace
    // "Garden" and a null name.
    static bool GetMovedFrom(Type* type, String*& assembly, String*& nameSpace, String*& name)
    {
        const auto* moved = Find<MovedFromAttribute>(type);
        if (!moved)
            return false;
        nameSpace = String::New(moved->nameSpace);
        name = moved->name ? String::New(moved->name) : nullptr;
        return true;
    }

    // Goes one step only: Stone gives Rock, and the caller has to ask again with Rock to reach
    // Tulip.
    static bool GetSuccessor(Type* type, String*& assembly, String*& nameSpace, String*& name)
    {
        const auto* obsolete = Find<ObsoleteAttribute>(type);
        if (!obsolete)
            return false;
        assembly = String::New("Game");
        nameSpace = String::New("Game");
        name = String::New(obsolete->successor);
        return true;
    }
};

struct Tulip : System::Object
{
};
struct Stone : System::Object
{
};
struct Rock : System::Object
{
};
struct Hen : System::Object
{
};
struct Egg : System::Object
{
};

constexpr const char* kCoreModule = "QuarnEngine.CoreModule.dll";
const auto s_MovedFrom =
    Class<MovedFromAttribute, System::Attribute>("QuarnEngine.Scripting.APIUpdating.MovedFromAttribute", kCoreModule);
const auto s_Obsolete = Class<ObsoleteAttribute, System::Attribute>("System.ObsoleteAttribute", "mscorlib.dll");
const auto s_Helpers = Class<void>("QuarnEngine._Scripting.APIUpdating.APIUpdaterRuntimeHelpers", kCoreModule)
                           .StaticMethod("GetMovedFromAttributeDataForType", &UpdaterHelpers::GetMovedFrom)
                           .StaticMethod("GetObsoleteTypeRedirection", &UpdaterHelpers::GetSuccessor);

const auto s_Tulip = Class<Tulip, System::Object>("Game.Tulip").With<MovedFromAttribute>("Garden", nullptr);
const auto s_Stone = Class<Stone, System::Object>("Game.Stone").With<ObsoleteAttribute>("Rock");
const auto s_Rock = Class<Rock, System::Object>("Game.Rock").With<ObsoleteAttribute>("Tulip");
// Hen and Egg name each other, so a reader that follows successors without a limit would go round
// for good.
const auto s_Hen = Class<Hen, System::Object>("Game.Hen").With<ObsoleteAttribute>("Egg");
const auto s_Egg = Class<Egg, System::Object>("Game.Egg").With<ObsoleteAttribute>("Hen");

} // namespace
