/*
 * Random acts are played on game objects, and what comes of them is compared in several ways. A
 * story is a list of numbers, and each number seeds the generator for one act, so that a story can
 * be played again with the same choices. Tell plays it twice, once with getters called between the
 * acts, and compares portraits of the roots. One object of the second world is then cloned,
 * switched off and on, written as JSON and stored in a file. Portraits name objects by their place
 * in the tree instead of by ID, which is what makes two separate objects comparable.
 */
#include "GameData/Scene.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/Serialization/ScriptObjectJSON.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Serialize/TransferFlags.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/Tests/TransformSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/Stories.h"

#include <cmath>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>

// Game objects that scripts have changed at random must be the same once they are cloned, switched off and on, or
// stored and loaded.

using GameData::Field;

namespace
{
using Random = std::mt19937;

// The list must not be empty, as the remainder of a division by zero is undefined. Callers check
// for that or pick from fixed lists.
template <class List>
auto& Pick(List& list, Random& random)
{
    return list[random() % std::size(list)];
}

Vector3f MakeVector(Random& random)
{
    // Small whole numbers, so that zeros and repeated values are frequent: x from -4 to 4, y from
    // 0 to 2, z 0 or 1. The cast to int comes before the subtraction because 0 - 4 would wrap to a
    // huge number in the unsigned type.
    return Vector3f(float(int(random() % 9) - 4), float(random() % 3), float(random() % 2));
}
Vector2f MakeCorner(Random& random)
{
    // Gives 0, 0.5 or 1 for either coordinate. Anchors are drawn independently of each other, so a
    // minimum may lie above its maximum.
    return Vector2f(float(random() % 3) / 2, float(random() % 3) / 2);
}

std::vector<GameObject*> FindAll(const RuntimeScene& scene)
{
    // The pointers are a snapshot: an act may destroy some of these objects, so the list has to be
    // taken again after it.
    std::vector<GameObject*> all;
    for (const Transform& root : scene.GetRoots())
        for (GameObject* gameObject : GetSubtree(root.GetGameObject()))
            all.push_back(gameObject);
    return all;
}

// --- What one can see of them ---

/// Everything that is to be known of a game object and those below it, a line for each value.
class Portrait
{
public:
    /// What lies elsewhere is told by its name, or taken for lost.
    Portrait(const GameObject& root, bool knowsOthers) : m_KnowsOthers(knowsOthers)
    {
        // Names are given in a first pass over the whole subtree, because a field may refer to an
        // object or component that comes later in it.
        const dynamic_array<GameObject*> all = GetSubtree(root);
        for (size_t i = 0; i < all.size(); ++i)
        {
            // The third object becomes "#2" and its first component "#2.0". A clone gets the same
            // names as long as its order is the same.
            m_Names[all[i]->GetInstanceID()] = "#" + std::to_string(i);
            for (size_t j = 0; j < all[i]->GetComponentCount(); ++j)
                m_Names[all[i]->GetComponentPtrAtIndex(j).GetInstanceID()] =
                    "#" + std::to_string(i) + "." + std::to_string(j);
        }
        for (GameObject* each : all)
        {
            // The parent of the root is left out, since it lies outside the portrait and a loaded
            // root has none.
            const Transform* parent = each == &root ? nullptr : each->GetTransform()->GetParent();
            const std::string name = m_Names[each->GetInstanceID()];
            m_Lines.push_back({name + " lies in " + (parent ? m_Names[parent->GetGameObject().GetInstanceID()] : "")});
            m_Lines.push_back({name + (each->IsActive() ? " is awake" : " is asleep")});
            Add(*each);
            for (Component& component : each->GetComponents())
                Add(component);
        }
    }

    /// What differs, up to a few lines.
    std::string Compare(const Portrait& other) const
    {
        // A limit for starting another difference, not for the length of the text: the one that
        // crosses 400 characters is still written in full.
        constexpr size_t kEnough = 400;
        std::string differences;
        // Runs to the end of the longer portrait. A line that one side lacks is replaced by an
        // empty one, whose text matches no real line, so additional objects or fields show up as
        // differences.
        for (size_t i = 0; i < std::max(m_Lines.size(), other.m_Lines.size()) && differences.size() < kEnough; ++i)
        {
            const Line expected = i < m_Lines.size() ? m_Lines[i] : Line();
            const Line actual = i < other.m_Lines.size() ? other.m_Lines[i] : Line();
            // The tolerance grows with the value: 0.001 around 0, but 0.101 around 100. Rounding
            // in world positions that were converted back and forth thus doesn't count.
            const float tolerance = 0.001F * (1 + std::abs(expected.number));
            if (expected.text != actual.text || std::abs(expected.number - actual.number) > tolerance)
                differences += "\n    " + expected.text + " " + std::to_string(expected.number) + "\n    " +
                               actual.text + " " + std::to_string(actual.number);
        }
        return differences;
    }

private:
    // The text must match exactly, the number only within the tolerance. Floats go into the
    // number; integers are written into the text, where being off by one is a difference.
    struct Line
    {
        std::string text;
        float number = 0;
    };

    void Add(Object& object)
    {
        // The values are those that the object would store, so a field that isn't stored goes
        // unnoticed unless the constructor adds a line for it.
        GameData::StoredObject stored = TakeStored(object, kTransferWithoutHierarchy);
        const std::string path = m_Names[object.GetInstanceID()] + " " + stored.className;
        for (Field& field : stored.fields)
        {
            // Cuts the name at the first "(Clone)", so that "a", "a(Clone)" and "a(Clone)(Clone)"
            // all read "a". Without it every clone would differ from its source by name.
            if (object.Is<GameObject>() && field.name == "m_Name")
                field = field.children[0].blob.substr(0, field.children[0].blob.find("(Clone)"));
            Add(field, path + "." + field.name);
        }
    }

    void Add(const Field& field, const std::string& path)
    {
        // References come first because they have children too, and the raw ID in them would
        // differ between an object and its copy. A float is kept as a bit pattern in the lower 32
        // bits, so it is reinterpreted rather than converted. Structs and lists are flattened into
        // paths: a child adds its name after a dot, and an element adds its index, as in "list0".
        if (field.type.starts_with("PPtr<"))
            m_Lines.push_back({path + " is " + GetName(int32_t(field.children[0].bits))});
        else if (field.kind == Field::Kind::Number && field.type == "float")
            m_Lines.push_back({path, std::bit_cast<float>(uint32_t(field.bits))});
        else if (field.kind == Field::Kind::Number)
            m_Lines.push_back({path + " " + std::to_string(field.bits)});
        else if (field.kind == Field::Kind::ByteArray)
            m_Lines.push_back({path + " \"" + field.blob + "\""});
        else if (field.kind == Field::Kind::Struct)
            for (const Field& child : field.children)
                Add(child, path + "." + child.name);
        else
            for (size_t i = 0; i < field.elements.size(); ++i)
                Add(field.elements[i], path + std::to_string(i));
    }

    std::string GetName(int32_t instanceID) const
    {
        // Objects inside the portrait go by place, so a clone that refers to its own child equals
        // a source that refers to its own. A reference that the clone kept to the source's child
        // would be told by name and stand out.
        const auto inner = m_Names.find(instanceID);
        if (inner != m_Names.end())
            return inner->second;
        const Object* object = Object::FindLoaded(instanceID);
        // Without knowledge of others, an outside reference reads the same as an empty one. Stored
        // files need this, because Ageing empties references that lead out of the file. Scripts
        // are named in either case, as they are stored along.
        return object && (m_KnowsOthers || object->Is<MonoScript>()) ? object->GetName() : "nothing";
    }

    bool m_KnowsOthers;
    // Keyed by instance ID and complete before the first field is described.
    std::map<int32_t, std::string> m_Names;
    // The order matters, since Compare matches lines by their index.
    std::vector<Line> m_Lines;
};

// --- What happens to them ---

/// Gives one field of a script another value.
void Edit(Field& field, const std::vector<GameObject*>& all, Random& random)
{
    // What is drawn depends on the kind of the field. A UInt8 becomes 0 or 1, other numbers 0 to
    // 99, and bytes a run of up to 29 letters. A struct passes the edit on to one child, so it
    // needs at least one. A list that is empty is resized to 0 to 3 elements, others are in one
    // case of four; new elements are copies of children[0], the pattern for an element. Otherwise
    // one element is edited.
    if (field.type.starts_with("PPtr<"))
    {
        GameObject& target = *Pick(all, random);
        // The type reads like "PPtr<Transform>", so this also covers RectTransform. Other
        // references get the game object itself.
        const bool wantsTransform = field.type.find("Transform") != std::string::npos;
        const Object& object = wantsTransform ? static_cast<Object&>(*target.GetTransform()) : target;
        // One time in four the reference is emptied, which is ID 0.
        field.children[0] = random() % 4 ? object.GetInstanceID() : 0;
    }
    else if (field.kind == Field::Kind::Number)
        field = field.type == "UInt8" ? random() % 2 : random() % 100;
    else if (field.kind == Field::Kind::ByteArray)
        field.blob = std::string(random() % 30, 'x');
    else if (field.kind == Field::Kind::Struct)
        Edit(Pick(field.children, random), all, random);
    else if (field.elements.empty() || random() % 4 == 0)
        field.elements.resize(random() % 4, field.children[0]);
    else
        Edit(Pick(field.elements, random), all, random);
}

void EditScript(MonoBehaviour& script, const std::vector<GameObject*>& all, Random& random)
{
    // The script is changed through its stored form: the edits are made on a copy, and the script
    // sees them together when ReadStored puts them back.
    GameData::StoredObject stored = TakeStored(script);
    for (int i = 0; i < 10; ++i)
    {
        // Ten draws give at most ten edits, because the same field can come up again and those
        // beginning with "m_" are skipped. Among these is m_Script, by which Store finds the
        // script type.
        Field& field = Pick(stored.fields, random);
        if (!field.name.starts_with("m_"))
            Edit(field, all, random);
    }
    ReadStored(script, stored);
}

// FindGameClass must know these names. The fixture creates a MonoScript for each of them.
constexpr const char* kScripts[] = {"Game.Notebook", "Game.Train", "Game.Locomotive",
                                    "Game.Engine"}; // they need others

// The name stands between the names of the two objects, as in "a goes into b". Both are drawn
// independently and can be the same object, so an act must cope with that.
struct Act
{
    const char* name;
    void (*act)(GameObject& object, GameObject& other, Random& random);
};

/// With one of them, if there is any.
template <class T, class Act>
void With(GameObject& gameObject, Act act, uint32_t which = 0)
{
    // The components are collected before the act runs, because it may destroy one of them and so
    // change what is being iterated. The number wraps around: 7 among three components gives the
    // one at index 1.
    dynamic_array<T*> found;
    for (T& component : gameObject.GetComponents<T>())
        found.push_back(&component);
    if (!found.empty())
        act(*found[which % found.size()]);
}

// The position in this list decides which act a number stands for, so adding or moving an entry
// gives existing stories another course. An act may draw chance from the given generator alone, or
// the two plays in Tell would part.
const Act kActs[] = {
    {"is born in",
     [](GameObject&, GameObject& other, Random& random)
     {
         // One in three is born as a root, the others below the second object.
         Transform& born = TransformSystem::Add(std::string(1, char('a' + random() % 26)).c_str(),
                                                random() % 3 ? other.GetTransform() : nullptr);
         // About half of the newborn get a RectTransform, without which the layout act below would
         // find little to do.
         if (random() % 2)
             born.GetGameObject().AddComponentInternal(&RectTransform::GetClassType());
     }},
    {"gets a script beside",
     [](GameObject& object, GameObject&, Random& random)
     {
         const ScriptingClassPtr scriptClass = ScriptingSystem::FindGameClass(Pick(kScripts, random));
         // Objects that have eight components or more get no further script, which keeps long
         // stories from piling them up.
         if (object.GetComponentCount() < 8)
             object.AddComponentInternal(&MonoBehaviour::GetClassType(), scriptClass);
     }},
    {"pauses or goes on beside",
     [](GameObject& object, GameObject&, Random& random)
     {
         const bool goesOn = random() % 2;
         With<MonoBehaviour>(
             object, [=](MonoBehaviour& script) { script.SetEnabled(goesOn); }, uint32_t(random()));
     }},
    {"writes beside",
     [](GameObject& object, GameObject& other, Random& random)
     {
         // The script may come to refer to anything in the scene, itself included. The list is
         // taken when the edit runs, so it holds no dead objects.
         const auto edit = [&](MonoBehaviour& script)
         { EditScript(script, FindAll(*other.GetTransform()->GetScene()), random); };
         With<MonoBehaviour>(object, edit, uint32_t(random()));
     }},
    {"dies beside",
     [](GameObject& object, GameObject&, Random& random)
     {
         // One time in three the whole object goes, and what lies below it too, which may include
         // the other one. Neither reference may be used after this; Play looks for living objects
         // again at the next step.
         if (random() % 3 == 0)
             DestroyObjectImmediate(&object);
         else
             With<MonoBehaviour>(
                 object, [](MonoBehaviour& script) { DestroyObjectImmediate(&script, true); }, uint32_t(random()));
     }},
    {"goes into",
     [](GameObject& object, GameObject& other, Random& random)
     {
         // The other one may be the object itself or lie below it, so moves that would close a
         // circle are requested as well. One time in four the object becomes a root.
         object.GetTransform()->SetParent(random() % 4 ? other.GetTransform() : nullptr,
                                          random() % 2 ? Transform::kKeepWorldPose : Transform::kKeepLocalPose);
     }},
    {"moves beside",
     [](GameObject& object, GameObject&, Random& random)
     {
         // The local position is set as it is, while a world position has to be converted through
         // the parents, whose scale and rotation earlier acts may have changed.
         if (random() % 2)
             object.GetTransform()->SetLocalPosition(MakeVector(random));
         else
             object.GetTransform()->SetPosition(MakeVector(random));
     }},
    {"turns beside", [](GameObject& object, GameObject&, Random& random)
     { object.GetTransform()->SetLocalEulerAngles(MakeVector(random) * 30); }},
    {"grows beside", [](GameObject& object, GameObject&, Random& random)
     { object.GetTransform()->SetLocalScale(MakeVector(random) + Vector3f(5, 1, 1)); }},
    {"changes place beside", [](GameObject& object, GameObject&, Random& random)
     { object.GetTransform()->SetSiblingIndex(int32_t(random() % 5)); }},
    {"wakes or sleeps beside", [](GameObject& object, GameObject&, Random& random) { object.SetActive(random() % 2); }},
    {"is called anew beside",
     [](GameObject& object, GameObject&, Random& random)
     {
         object.SetName(std::string(random() % 20, 'n').c_str());
         object.SetLayer(random() % 32);
         object.SetTag(random() % 4);
     }},
    {"is laid out beside",
     [](GameObject& object, GameObject&, Random& random)
     {
         // Nothing happens to objects that have a plain Transform.
         With<RectTransform>(object,
                             [&](RectTransform& rectTransform)
                             {
                                 // Each case returns the call of its setter, which saves the
                                 // break. Sizes come out as 0, 50 or 100 and positions as 0, 5 or
                                 // 10 along either axis.
                                 switch (random() % 5)
                                 {
                                 case 0:
                                     return rectTransform.SetAnchorMin(MakeCorner(random));
                                 case 1:
                                     return rectTransform.SetAnchorMax(MakeCorner(random));
                                 case 2:
                                     return rectTransform.SetPivot(MakeCorner(random));
                                 case 3:
                                     return rectTransform.SetSizeDelta(MakeCorner(random) * 100);
                                 default:
                                     return rectTransform.SetAnchoredPosition(MakeCorner(random) * 10);
                                 }
                             });
     }},
    {"is cloned into",
     [](GameObject& object, GameObject& other, Random& random)
     {
         // A clone can go into its own source, so repeated cloning could double a tree each time.
         // With this limit the source of a clone has five objects at most.
         if (GetSubtree(object).size() > 5)
             return;
         if (random() % 3 == 0)
             CloneObject(object);
         else
             InstantiateObjectWithParent(object, *other.GetTransform(), random() % 2);
     }},
    {"rests a frame beside", [](GameObject&, GameObject&, Random&) { RectTransform::UpdateChangedRectTransforms(); }},
    {"loses its children to",
     [](GameObject& object, GameObject& other, Random& random)
     {
         if (random() % 4 == 0)
             return object.GetTransform()->DetachChildren();
         // Always takes the first child, as the rest move up when it leaves. The loop ends when no
         // child is left or when SetParent refuses, for instance because the other one lies below
         // that child. If both were the same object, the children would never run out, hence the
         // first condition.
         while (&object != &other && object.GetTransform()->GetChildCount() > 0 &&
                object.GetTransform()->GetChild(0).SetParent(other.GetTransform(), Transform::kKeepWorldPose))
             ;
     }},
    {"becomes a rectangle beside",
     [](GameObject& object, GameObject&, Random&) { object.AddComponentInternal(&RectTransform::GetClassType()); }},
    {"gets room beside", [](GameObject& object, GameObject&, Random& random)
     { object.GetTransform()->GetRoot().SetHierarchyCapacityFromScript(int32_t(200 + random() % 40)); }},
};

struct ObjectStoriesTest : testing::Test, TransformSystem, TestScripts
{
    ObjectStoriesTest()
    {
        // Made before Tell first calls FindIDs, so these scripts count as known and outlast the
        // cleaning up after every story.
        for (const char* name : kScripts)
            GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass(name));
    }

    /// Plays the story in two new worlds, and compares what comes of it. Empty: all are alike.
    std::string Tell(const Story& story)
    {
        // Whatever exists now belongs to the fixture and must survive; the rest is removed after
        // each play.
        const std::set<int32_t> before = FindIDs();
        Play(story, true);
        // Portraits hold text and numbers but no pointers, so they stay valid when their world is
        // destroyed on the next line.
        const std::vector<Portrait> asked = TakePortraits();
        DestroyAllBut(before);
        // The second world is left standing, because CompareWays goes on with its objects.
        const std::string told = Play(story, false);
        const std::vector<Portrait> notAsked = TakePortraits();
        std::string difference = asked.size() == notAsked.size() ? "" : "There are others when somebody asks.\n";
        for (size_t i = 0; i < asked.size() && difference.empty(); ++i)
            if (const std::string ofRoot = notAsked[i].Compare(asked[i]); !ofRoot.empty())
                difference = "It differs when somebody asks in between:" + ofRoot;
        // Seeded from the last step, so the same story also leads to the same object and the same
        // file. The story must therefore not be empty.
        if (difference.empty())
            difference = CompareWays(Random(story.back()));
        DestroyAllBut(before);
        // The messages of this story are dropped so that they don't mix with those of the next.
        log.TakeText();
        return difference.empty() ? "" : told + difference;
    }

    std::string Play(const Story& story, bool asksInBetween)
    {
        // Two objects to begin with, so the first act has something to pick.
        Add("first");
        Add("second");
        std::string told;
        for (const uint32_t step : story)
        {
            // A generator of its own for each step: how many numbers one act draws has no
            // influence on the draws of the next.
            Random random(step);
            const std::vector<GameObject*> all = FindAll(scene);
            // The acts may have destroyed everything, which ends the story early.
            if (all.empty())
                break;
            GameObject &object = *Pick(all, random), &other = *Pick(all, random);
            const Act& act = Pick(kActs, random);
            // Written before the act, which may destroy or rename either object.
            told += std::string("  ") + object.GetName() + " " + act.name + " " + other.GetName() + "\n";
            act.act(object, other, random);
            // The scene is searched again, since the act may have added or removed objects. Asking
            // draws no random numbers, so both plays make the same choices.
            if (asksInBetween)
                std::ranges::for_each(FindAll(scene), &Ask);
        }
        return told;
    }

    static void Ask(GameObject* object)
    {
        // The results are thrown away. What counts is that reading may compute or cache something;
        // if that changed a later result, the portraits of the two plays would differ.
        Transform& transform = *object->GetTransform();
        transform.GetPosition();
        transform.GetWorldScaleLossy();
        With<RectTransform>(*object,
                            [](RectTransform& rectTransform)
                            {
                                rectTransform.GetAnchoredPosition();
                                rectTransform.GetRect();
                            });
        // Writing JSON reads the fields of a script. With no number given, it is the first script
        // of the object.
        With<MonoBehaviour>(*object,
                            [](MonoBehaviour& script) { ToJson(script.GetScriptHost().GetInstance(), false); });
    }

    std::vector<Portrait> TakePortraits() const
    {
        std::vector<Portrait> portraits;
        for (const Transform& root : scene.GetRoots())
            portraits.emplace_back(root.GetGameObject(), true);
        return portraits;
    }

    static void DestroyAllBut(const std::set<int32_t>& known)
    {
        // Game objects go first and take their components and children with them; the second pass
        // deletes what belongs to none. The IDs are gathered beforehand, so each one is looked up
        // again, and those that went along with an earlier object are skipped.
        for (const bool isGameObject : {true, false})
            for (const int32_t instanceID : FindIDs())
                if (Object* object = Object::FindLoaded(instanceID);
                    object && !known.contains(instanceID) && object->Is<GameObject>() == isGameObject)
                    isGameObject ? DestroyObjectImmediate(object) : DeleteObjectInternal(object);
    }

    static std::set<int32_t> FindIDs()
    {
        dynamic_array<int32_t> instanceIDs;
        // Object is the base of them all, so this finds components and scripts as well as game
        // objects.
        Object::FindAllDerivedObjectIDs(Object::GetClassType(), instanceIDs, false);
        return {instanceIDs.begin(), instanceIDs.end()};
    }

    std::string CompareWays(Random random)
    {
        const std::vector<GameObject*> all = FindAll(scene);
        if (all.empty())
            return "";
        GameObject& object = *Pick(all, random);
        // Taken once, before anything is done to the object. The checks of clones and switching
        // below compare with this portrait, so a change that creeps in at one step isn't taken for
        // the new normal at the next.
        const Portrait original(object, true);
        const auto clone = [](GameObject& source) -> GameObject&
        {
            // The clone is put under the parent of its source, so that anything that depends on
            // the parent is alike for both.
            Transform* parent = source.GetTransform()->GetParent();
            Object* made = parent ? InstantiateObjectWithParent(source, *parent, false) : CloneObject(source);
            return static_cast<GameObject&>(*made);
        };
        GameObject& copy = clone(object);
        if (const std::string difference = original.Compare(Portrait(copy, true)); !difference.empty())
            return "Its clone differs:" + difference;
        // A clone of the clone reveals what the first one lost without showing it in its own
        // portrait.
        if (const std::string difference = original.Compare(Portrait(clone(copy), true)); !difference.empty())
            return "Its clone's clone differs:" + difference;
        // An object that is off itself is left alone, because switching it on at the end would
        // change its state for good.
        if (object.IsSelfActive())
        {
            object.SetActive(false);
            object.SetActive(true);
        }
        if (const std::string difference = original.Compare(Portrait(object, true)); !difference.empty())
            return "It differs after it was off:" + difference;
        RectTransform::UpdateChangedRectTransforms();
        if (const std::string difference = original.Compare(Portrait(object, true)); !difference.empty())
            return "It differs a frame later:" + difference;
        if (MonoBehaviour* script = object.GetComponent<MonoBehaviour>())
            if (const std::string difference = CompareText(*script); !difference.empty())
                return difference;
        // The tree is stored from its root, so that references to parents stay within the file.
        // The clones made above are part of it if the object has a parent.
        return CompareStored(object.GetTransform()->GetRoot().GetGameObject(), random);
    }

    /// Another script that reads its text writes the same.
    static std::string CompareText(MonoBehaviour& script)
    {
        // The reader gets an object of its own, so that it can be destroyed without a trace in the
        // tree that is stored next.
        GameObject& gameObject = Add("reader").GetGameObject();
        auto& reader = static_cast<MonoBehaviour&>(
            *gameObject.AddComponentInternal(&MonoBehaviour::GetClassType(), script.GetScriptClass()));
        const core::string text = ToJson(script.GetScriptHost().GetInstance(), false);
        ScriptingExceptionPtr exception = nullptr;
        FromJson(text, reader.GetScriptHost().GetInstance(), nullptr, exception);
        // Has to be written before the game object is destroyed, as the reader goes with it.
        const core::string again = ToJson(reader.GetScriptHost().GetInstance(), false);
        DestroyObjectImmediate(&gameObject);
        return text == again ? "" : std::string("Its text differs:\n") + text.c_str() + "\n" + again.c_str() + "\n";
    }

    /// Loads it from a file of any layout that the engine knows.
    std::string CompareStored(GameObject& root, Random& random)
    {
        const GameData::SerializedFile file = Store(root, random);
        constexpr char kName[] = "scene";
        folder.Write(kName, file.Bytes());
        // Taken between storing and loading, so that any ID not in it must come from the file.
        const std::set<int32_t> before = FindIDs();
        if (!LoadScene(kName))
            return "It cannot be loaded.\n";
        // Every story writes its file under the same name, so the stream is released here.
        GetPersistentManager()->UnloadStream(kName, true);
        for (const int32_t instanceID : FindIDs())
        {
            const GameObject* loaded = dynamic_object_cast<GameObject>(Object::FindLoaded(instanceID));
            // The file holds a single tree, so a new game object without a parent is its root. The
            // others are passed over.
            if (!loaded || before.contains(instanceID) || loaded->GetTransform()->GetParent())
                continue;
            // Neither portrait knows others: references out of the tree were emptied in the file,
            // while the original still has them.
            const std::string difference = Portrait(root, false).Compare(Portrait(*loaded, false));
            return difference.empty() ? ""
                                      : "It differs when it is loaded from format " +
                                            std::to_string(file.formatVersion) + ":" + difference;
        }
        return "Nothing was loaded.\n";
    }

    GameData::SerializedFile Store(GameObject& root, Random& random)
    {
        GameData::SerializedFile file;
        // The file has to describe its own layout, since the fields are shuffled and given other
        // types below.
        file.typeTrees = true;
        // Draws a format from 13 to 22; the number appears in the message if the loaded tree
        // differs.
        file.formatVersion = int(13 + random() % 10);
        file.byteOrder = random() % 2 ? GameData::ByteOrder::Big : GameData::ByteOrder::Little;

        std::vector<Object*> objects;
        for (GameObject* gameObject : GetSubtree(root))
        {
            objects.push_back(gameObject);
            for (Component& component : gameObject->GetComponents())
                objects.push_back(&component);
        }
        // The scripts are stored along, so that the m_Script of a component finds its target in
        // the file.
        for (const PPtr<MonoScript>& script : GetMonoScriptManager().GetScripts())
            objects.push_back(static_cast<MonoScript*>(script));
        std::map<int32_t, GameData::ObjectRef> places;
        // Every object gets its place before the first one is written, because references can
        // point forward or in circles.
        for (const Object* each : objects)
            places[each->GetInstanceID()] = file.Reserve();

        // One seed for the whole file, so a field name is treated alike in all objects.
        const Ageing ageing = {places, file.byteOrder, uint32_t(random())};
        for (Object* each : objects)
        {
            GameData::StoredObject stored = TakeStored(*each);
            stored.pathID = places[each->GetInstanceID()].pathID;
            if (each->Is<MonoBehaviour>())
            {
                // Must come before the ageing, which replaces the instance ID in m_Script by a
                // place in the file.
                stored.scriptType = file.AddScriptType(places[int32_t(stored["m_Script"].children[0].bits)]);
                stored.scriptHash = {uint32_t(stored.scriptType), 1, 2, 3};
            }
            std::ranges::for_each(stored.fields, ageing);
            // Half of the objects are stored with their outermost fields in random order, so that
            // loading has to go by names instead of positions.
            if (random() % 2)
                std::ranges::shuffle(stored.fields, random);
            file.Add(std::move(stored));
        }
        return file;
    }

    /// References lead within the file, and numbers may have been of another type once.
    struct Ageing
    {
        void operator()(Field& field) const
        {
            if (field.type.starts_with("PPtr<"))
            {
                // Up to here the reference holds an instance ID. One that has no place in the file
                // becomes empty. The new reference is returned as it is, since its children are no
                // longer fields to be aged.
                const auto place = places.find(int32_t(field.children[0].bits));
                field = place != places.end() ? place->second : GameData::ObjectRef();
                return;
            }
            // About one name in eight is picked. The bits of a float are reinterpreted before
            // widening: 1.0F is stored as 0x3F800000, which would be 1065353216 if it were
            // converted as a number. Name and flags are kept, so the loader can match the field
            // and convert it back. A colour is swapped for big-endian files, 0x11223344 to
            // 0x44332211, so that its bytes keep their places when the number is written.
            const bool wasOther = (std::hash<std::string>()(field.name) ^ seed) % 8 == 0;
            if (wasOther && field.type == "float")
                field = GameData::Double(field.name, std::bit_cast<float>(uint32_t(field.bits)), field.metaFlags);
            else if (wasOther && field.type == "int")
                field = GameData::UInt64(field.name, field.bits, field.metaFlags);
            else if (field.name == "rgba" && order == GameData::ByteOrder::Big)
                field.bits = __builtin_bswap32(uint32_t(field.bits)); // four bytes, which have no order
            std::ranges::for_each(field.children, *this);
            std::ranges::for_each(field.elements, *this);
        }

        // A reference to the map in Store, which must outlive this object and its copies.
        const std::map<int32_t, GameData::ObjectRef>& places;
        GameData::ByteOrder order;
        uint32_t seed;
    };

    CapturedLog log;
};
} // namespace

TEST_F(ObjectStoriesTest, ClonedSwitchedAndStoredObjectsAreTheSame)
{
    // Asks for 300 stories of length 40; an empty answer from Tell means that nothing differed.
    TellStories({.count = 300, .length = 40}, [&](const Story& story) { return Tell(story); });
}
