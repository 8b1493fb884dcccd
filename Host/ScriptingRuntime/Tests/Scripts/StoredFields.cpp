/*
 * Defines script classes in C++ and registers their layout and attributes, so that code which
 * stores objects can be tried on them. The constructor of s_Declarations does the registering
 * while static objects are initialized, before a test can look a class up by name. Tests then fill
 * or read objects and compare the text from Summary or Portray with what they expect. Graph goes
 * further: Scribble changes it at random but repeatably, and Portray describes its shape without
 * addresses.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/ImmediateGUI.h"
#include "ScriptClasses/Json.h"
#include "ScriptClasses/Script.h"

#include <algorithm>
#include <random>
#include <vector>

// Classes with every kind of stored field, for tests of whoever stores them.

using namespace QuarnEngine;

namespace
{

// The 16-bit base makes this enum narrower than an int, so its size must be taken from the type.
enum class Mood : int16_t
{
    kCalm,
    kAngry,
};

enum class Count : int64_t
{
    kNone,
};

struct Point
{
    // Members of 2 and 1 bytes come before the floats of place, so readers must respect alignment
    // and cannot simply add up sizes.
    int16_t x = 0;
    uint8_t flag = 0;
    Vector2 place;
};

// Holds two Points in place, which gives values nested in values. The anonymous namespace keeps it
// apart from other types of this name.
struct Segment
{
    int32_t id = 0;
    Point from, to;
};

struct Item : System::Object
{
    // A new item prints as "thing=5 " in StoredFields::Summary, so untouched defaults can be
    // recognized.
    int32_t price = 5;
    String* name = String::New("thing");
};

// Registered without Serializable(), unlike the class derived from it.
struct BaseFields : System::Object
{
    int32_t inherited = 0;
};

// Covers plain numbers, engine structs, engine objects, lists and nested types in one object. The
// pointers start null, and Summary follows text, segments, items, texts and floats unchecked, so
// they must be filled before it is called.
struct StoredFields : BaseFields
{
    uint8_t aByte = 0;
    bool aBool = false;
    int8_t anSByte = 0;
    int16_t aShort = 0;
    uint16_t aUShort = 0;
    char16_t aChar = 0;
    int32_t anInt = 0;
    uint32_t aUInt = 0;
    int64_t aLong = 0;
    uint64_t aULong = 0;
    float aFloat = 0;
    double aDouble = 0;
    String* text = nullptr;
    Mood mood = Mood::kCalm;

    Vector2 vector2;
    Vector2Int vector2Int;
    Vector3 vector3;
    Vector3Int vector3Int;
    Vector4 vector4;
    Quaternion quaternion;
    Color color;
    Color32 color32;
    LayerMask layers;
    Rect rect;
    RectInt rectInt;
    Bounds bounds;
    BoundsInt boundsInt;
    Matrix4x4 matrix;
    SphericalHarmonicsL2 harmonics;
    Hash128 hash;
    PropertyName property;

    AnimationCurve* curve = nullptr;
    Gradient* gradient = nullptr;
    RectOffset* offset = nullptr;

    Array<int32_t>* ints = nullptr;
    List<float>* floats = nullptr;
    // Elements of one and two bytes, where rounding each up to four would shift the rest.
    Array<bool>* bools = nullptr;
    Array<int16_t>* shorts = nullptr;
    List<String*>* texts = nullptr;
    Array<Vector3>* places = nullptr;
    Array<Matrix4x4>* matrices = nullptr;
    List<AnimationCurve*>* curves = nullptr;

    // The segment lies inside this object, whereas item is a pointer to a separate one. Neither is
    // registered as a reference.
    Segment segment;
    Item* item = nullptr;
    List<Segment>* segments = nullptr;
    Array<Item*>* items = nullptr;

    // Registered as private and without SerializeField. Summary prints it last, so a value other
    // than 7 shows that something wrote to it.
    int32_t unstored = 7;

    /// Describes the object as a script sees it.
    std::string Summary()
    {
        // Picks members away from the start of their structs, such as the second matrix element
        // and the last extent, so wrong offsets show up.
        std::string summary = text->Utf8() + " " + std::to_string(int(mood)) + " " + std::to_string(matrix.m[1]) + " " +
                              std::to_string(bounds.extents.z) + " " + std::to_string(property.id) + "\n";
        // A segment with id 1 whose to has x 2, flag 3 and y 0.5 gives "1:2/3/0.500000 ". Its from
        // is not printed, but a wrong size for it would disturb to.
        for (Segment& each : *segments)
            summary += std::to_string(each.id) + ":" + std::to_string(each.to.x) + "/" + std::to_string(each.to.flag) +
                       "/" + std::to_string(each.to.place.y) + " ";
        for (Item* each : *items)
            summary += each->name->Utf8() + "=" + std::to_string(each->price) + " ";
        for (String* each : *texts)
            summary += each->Utf8() + ",";
        return summary + std::to_string(floats->Count()) + " " + std::to_string(unstored);
    }
};

// --- Rare kinds ---

template <class T, int kCount>
struct FixedNumbers
{
    // The one element that is registered. The rest follow it in memory, so a reader has to learn
    // the length from the attribute on the field in Buffers.
    T FixedElementField = 0;
    T others[kCount - 1] = {};
};

struct Buffers
{
    // Four numbers of four bytes and three of one byte, to cover two element sizes and an odd
    // length.
    FixedNumbers<int32_t, 4> ints;
    FixedNumbers<uint8_t, 3> bytes;
};

/// A generic class of the engine.
struct LazyLoadReference
{
    int32_t instanceID = 0;
};

struct RareFields : System::Object
{
    Buffers buffers;
    LazyLoadReference lazy;
    Array<LazyLoadReference>* lazies = nullptr;
    // Exists from construction on, because Summary reads it without a null check.
    GUIStyle* style = New<GUIStyle>();
    Object* engineObject = nullptr;
    Array<Object*>* engineObjects = nullptr;

    std::string Summary()
    {
        std::string text;
        // Prints the three numbers behind the registered element, which come out right only if the
        // whole buffer was read.
        for (int32_t each : buffers.ints.others)
            text += std::to_string(each) + " ";
        return text + std::to_string(lazy.instanceID) + " " + std::to_string(style->timesRead);
    }
};

// --- Which fields are stored ---

struct SelectedFields : System::Object
{
    // In C++ these members are alike. What sets them apart are the flags and attributes given in
    // Declarations, so a change here needs a matching one there.
    int32_t isPublic = 0;
    int32_t isPrivate = 0;
    int32_t isPrivateButStored = 0;
    int32_t isExcluded = 0;
    int32_t isReadOnly = 0;
    // A pointer to its own type, registered without SerializeReference, so storing it by value
    // would have no natural end.
    SelectedFields* itself = nullptr;
    Count count = Count::kNone;
    System::Exception* isOfTheLibrary = nullptr;
    Object* isEngineObject = nullptr;
};

// --- Objects by reference ---

struct Node : System::Object
{
    int32_t value = 0;
    // Registered with SerializeReference, so nodes are stored by identity: two pointers to one
    // node stay one node, and rings are possible.
    Node* next = nullptr;
};

/// Saves a node and reads it back, as games do with their progress.
void SaveNode()
{
    auto* node = New<Node>();
    // Differs from the default 0, so a reader that fills in nothing is noticed.
    node->value = 5;
    const std::string text = JsonUtility::ToJson(node);
    // One result is written into an existing node and the other into a node made by FromJson, and
    // both must carry the value.
    auto* other = New<Node>();
    JsonUtility::FromJsonOverwrite(text, other);
    if (JsonUtility::FromJson<Node>(text)->value != 5 || other->value != 5)
        Throw<System::ArgumentException>("Another node came out of " + text);
    Expect(!JsonUtility::FromJson<Node>("")); // nothing has been saved yet
    Expect(JsonUtility::ToJson(nullptr).empty());
}

// A Node pointer may hold one of these, so the stored data has to keep the actual class or leaves
// would be lost.
struct Leaf : Node
{
    int32_t leaves = 0;
};

struct Graph : System::Object
{
    Node* first = nullptr;
    Node* second = nullptr;
    List<Node*>* others = nullptr;

    static void Append(std::string& text, Node* node)
    {
        // A leaf with value 3 becomes "3L", a plain node "3".
        text += node ? std::to_string(node->value) + (Scripting::As<Leaf>(node) ? "L" : "") : "null";
    }

    std::string Summary()
    {
        std::string text;
        Append(text, first);
        // Pointers are compared, not values, so a copy of second behind first does not earn the
        // arrow. Nodes 1 and 2L that point to each other, without others, give "1 -> 2L ->
        // first,".
        text += first && first->next == second ? " -> " : " ";
        Append(text, second);
        if (second)
        {
            text += second->next == first ? " -> first," : " ->";
            if (second->next != first)
                Append(text, second->next);
        }
        // The space is appended first, and the same string is then passed on to take the node. A
        // missing list counts as empty.
        for (int32_t i = 0; others && i < others->Count(); ++i)
            Append(text += " ", (*others)[i]);
        return text;
    }

    /// All nodes that can be reached, each once.
    std::vector<Node*> FindNodes()
    {
        std::vector<Node*> found;
        const auto follow = [&](Node* node)
        {
            // Stopping at a known node ends rings and loses nothing, because the walk that found
            // it goes on to its successors. The order is that of first, second and others, which
            // Portray relies on for its numbers.
            for (; node && std::ranges::find(found, node) == found.end(); node = node->next)
                found.push_back(node);
        };
        follow(first);
        follow(second);
        for (int32_t i = 0; others && i < others->Count(); ++i)
            follow((*others)[i]);
        return found;
    }
    /// Tells the nodes apart by their places among all.
    std::string Portray()
    {
        // Numbers replace addresses, so two graphs of the same shape and values give the same
        // text. If first and second are one node with value 5 and there are no others, the result
        // is " 0 0 and; 5 to null".
        const std::vector<Node*> nodes = FindNodes();
        // The search succeeds for each node passed in, since FindNodes has collected everything
        // reachable from here.
        const auto name = [&](Node* node)
        { return node ? " " + std::to_string(std::ranges::find(nodes, node) - nodes.begin()) : " null"; };
        std::string text = name(first) + name(second) + " and";
        for (int32_t i = 0; others && i < others->Count(); ++i)
            text += name((*others)[i]);
        for (Node* node : nodes)
        {
            auto* const leaf = Scripting::As<Leaf>(node);
            text += "; " + std::to_string(node->value) + (leaf ? "L" + std::to_string(leaf->leaves) : "") + " to" +
                    name(node->next);
        }
        return text;
    }
    /// Puts something else somewhere: a known node, a new one, or none.
    void Scribble(int32_t seed)
    {
        // The generator's sequence is fixed by the standard, so one seed makes the same change to
        // graphs of equal shape. Seeds 0 and 1 act alike, because this generator replaces a zero
        // state by 1.
        std::minstd_rand random{uint32_t(seed)};
        // Neighbouring seeds give related first numbers in a linear generator, so the first three
        // are skipped.
        random.discard(3);
        // Collected before a target is made, so a new node is not among those that the last case
        // may pick.
        std::vector<Node*> nodes = FindNodes();
        Node* target = nullptr;
        // 0 leaves the target null, 1 to 3 make a new node, and 4 to 7 reuse a known one. In an
        // empty graph 4 to 7 make a new one too.
        const uint32_t choice = random() % 8;
        if (choice > 3 && !nodes.empty())
            target = nodes[random() % nodes.size()];
        else if (choice > 0)
            target = random() % 2 ? New<Node>() : New<Leaf>();
        // This also changes a reused node, and the new value shows wherever that node is referred
        // to.
        if (target)
            target->value = int32_t(random() % 100);
        if (auto* const leaf = Scripting::As<Leaf>(target))
            leaf->leaves = int32_t(random() % 10);
        // Must come before the switch, since one case adds to the list.
        others = others ? others : New<List<Node*>>();
        switch (random() % 5)
        {
        case 0:
            first = target;
            break;
        case 1:
            second = target;
            break;
        case 2:
            others->Add(target);
            break;
        case 3:
            // Drops the whole list, so nodes held only by it are no longer reachable.
            others = New<List<Node*>>();
            break;
        default:
            // May link a node to itself or to an earlier one, which is how rings arise. In an
            // empty graph nothing is linked.
            if (!nodes.empty())
                nodes[random() % nodes.size()]->next = target;
        }
    }
};

struct GraphOwner : MonoBehaviour
{
    // Scribble and Portray are not registered for Graph itself, so scripts reach them through this
    // component. The graph must have been filled in before.
    void Scribble(int32_t seed) { graph->Scribble(seed); }
    std::string Portray() { return graph->Portray(); }

    Graph* graph = nullptr; // by value
    Transform* place = nullptr;
    Array<Object*>* objects = nullptr;

    std::string Summary()
    {
        std::string text = graph->Summary() + (place ? " at " + place->GetName() : " nowhere");
        // Entries may be null and are printed as such, but the array itself must exist.
        for (Object* object : *objects)
            text += " " + (object ? object->GetName() : "null");
        return text;
    }
};

/// A component with all of them.
struct Notebook : MonoBehaviour
{
    // Combines the large object with references to scene objects. It has no Summary of its own, so
    // its contents are examined through the fields.
    StoredFields* fields = nullptr;
    Transform* place = nullptr;
    GameObject* reader = nullptr;
    Array<Object*>* objects = nullptr;
};

// --- Callbacks ---

/// Tells the test of each call: it registers "Game.Witness::Call" (text).
struct Witness : System::Object
{
    int32_t id = 0;

    void Tell(const char* event)
    {
        // Static, so one call object serves later calls as well.
        static InternalCall<void(String*)> s_Call("Game.Witness::Call");
        // With id 3 the test hears "before3" or "after3". After reading, the number tells whether
        // id was already restored when the callback ran.
        s_Call(String::New(event + std::to_string(id)));
    }
    void OnBeforeSerialize() { Tell("before"); }
    void OnAfterDeserialize() { Tell("after"); }
};

// Receives the callbacks itself through its base. It also holds one witness by value and one by
// reference, so calls for both ways of storing can be told apart by id.
struct Witnesses : Witness
{
    Witness* inner = nullptr;
    Witness* shared = nullptr;
};

// --- Too deep ---

template <int kDepth>
struct Deep : System::Object
{
    // Equals the depth, so stored text shows how far down the writer went.
    int32_t number = kDepth;
    Deep<kDepth + 1>* next = nullptr;
};
// Ends the chain with neither number nor next, which is why DeclareDeep registers fields only
// below 14.
template <>
struct Deep<14> : System::Object
{
};

// Indexed by depth, so it needs one name for each class from 0 to 14.
const char* const s_DeepNames[] = {"Game.Deep0",  "Game.Deep1",  "Game.Deep2",  "Game.Deep3",  "Game.Deep4",
                                   "Game.Deep5",  "Game.Deep6",  "Game.Deep7",  "Game.Deep8",  "Game.Deep9",
                                   "Game.Deep10", "Game.Deep11", "Game.Deep12", "Game.Deep13", "Game.Deep14"};

template <int kDepth>
void DeclareDeep()
{
    Class<Deep<kDepth>, System::Object> declared(s_DeepNames[kDepth]);
    declared.Serializable();
    if constexpr (kDepth < 14)
    {
        declared.Field("number", &Deep<kDepth>::number).Field("next", &Deep<kDepth>::next);
        // The field next is registered above before the class it points to is declared here, so
        // its type cannot be looked up at once by name.
        DeclareDeep<kDepth + 1>();
    }
}

// Attributes apply to the field named just before them in a chain, so With must directly follow
// its Field. The names given here are what tests and stored data see, and need not equal the C++
// ones.
struct Declarations
{
    Declarations()
    {
        Class<Mood>("Game.StoredMood");
        Class<Count>("Game.StoredCount");
        Class<Point>("Game.Point")
            .Serializable()
            .Field("x", &Point::x)
            .Field("flag", &Point::flag)
            .Field("place", &Point::place);
        Class<Segment>("Game.Segment")
            .Serializable()
            .Field("id", &Segment::id)
            .Field("from", &Segment::from)
            .Field("to", &Segment::to);
        Class<Item, System::Object>("Game.Item").Serializable().Field("price", &Item::price).Field("name", &Item::name);
        Class<BaseFields, System::Object>("Game.BaseFields").Field("inherited", &BaseFields::inherited);
        using F = StoredFields;
        Class<F, BaseFields>("Game.StoredFields")
            .Serializable()
            .Field("aByte", &F::aByte)
            .Field("aBool", &F::aBool)
            .Field("anSByte", &F::anSByte)
            .Field("aShort", &F::aShort)
            .Field("aUShort", &F::aUShort)
            .Field("aChar", &F::aChar)
            .Field("anInt", &F::anInt)
            .Field("aUInt", &F::aUInt)
            .Field("aLong", &F::aLong)
            .Field("aULong", &F::aULong)
            .Field("aFloat", &F::aFloat)
            .Field("aDouble", &F::aDouble)
            .Field("text", &F::text)
            .Field("mood", &F::mood)
            .Field("vector2", &F::vector2)
            .Field("vector2Int", &F::vector2Int)
            .Field("vector3", &F::vector3)
            .Field("vector3Int", &F::vector3Int)
            .Field("vector4", &F::vector4)
            .Field("quaternion", &F::quaternion)
            .Field("color", &F::color)
            .Field("color32", &F::color32)
            .Field("layers", &F::layers)
            .Field("rect", &F::rect)
            .Field("rectInt", &F::rectInt)
            .Field("bounds", &F::bounds)
            .Field("boundsInt", &F::boundsInt)
            .Field("matrix", &F::matrix)
            .Field("harmonics", &F::harmonics)
            .Field("hash", &F::hash)
            .Field("property", &F::property)
            .Field("curve", &F::curve)
            .Field("gradient", &F::gradient)
            .Field("offset", &F::offset)
            .Field("ints", &F::ints)
            .Field("floats", &F::floats)
            .Field("bools", &F::bools)
            .Field("shorts", &F::shorts)
            .Field("texts", &F::texts)
            .Field("places", &F::places)
            .Field("matrices", &F::matrices)
            .Field("curves", &F::curves)
            .Field("segment", &F::segment)
            .Field("item", &F::item)
            .Field("segments", &F::segments)
            .Field("items", &F::items)
            .Field("unstored", &F::unstored, kPrivate)
            .Method("Summary", &F::Summary);

        // Describes only the first element of the buffer; the attribute for fixed buffers is
        // attached in Buffers below.
        Class<FixedNumbers<int32_t, 4>>("Game.FixedInts")
            .Field("FixedElementField", &FixedNumbers<int32_t, 4>::FixedElementField);
        Class<FixedNumbers<uint8_t, 3>>("Game.FixedBytes")
            .Field("FixedElementField", &FixedNumbers<uint8_t, 3>::FixedElementField);
        Class<Buffers>("Game.Buffers")
            .Serializable()
            .Field("ints", &Buffers::ints)
            .With<System::FixedBufferAttribute>()
            .Field("bytes", &Buffers::bytes)
            .With<System::FixedBufferAttribute>();
        // The name carries the marker of a class with one type parameter, and the element kind
        // presents it as an instance of a generic class.
        Class<LazyLoadReference>("QuarnEngine.LazyLoadReference`1", "QuarnEngine.CoreModule.dll")
            .Element(kElementGenericInstance)
            .Field("m_InstanceID", &LazyLoadReference::instanceID, kPrivate);
        using R = RareFields;
        Class<R, System::Object>("Game.RareFields")
            .Field("buffers", &R::buffers)
            .Field("lazy", &R::lazy)
            .Field("lazies", &R::lazies)
            .Field("style", &R::style)
            .Field("engineObject", &R::engineObject)
            .Field("engineObjects", &R::engineObjects)
            .Method("Summary", &R::Summary);

        using S = SelectedFields;
        Class<S, System::Object>("Game.SelectedFields")
            .Field("isPublic", &S::isPublic)
            .Field("isPrivate", &S::isPrivate, kPrivate)
            .Field("isPrivateButStored", &S::isPrivateButStored, kPrivate)
            .With<SerializeField>()
            .Field("isExcluded", &S::isExcluded, kPublic | kNotSerialized)
            .Field("isReadOnly", &S::isReadOnly, kPublic | kReadOnly)
            .Field("itself", &S::itself)
            .Field("count", &S::count)
            .Field("isOfTheLibrary", &S::isOfTheLibrary)
            .Field("isEngineObject", &S::isEngineObject);

        Class<Node, System::Object>("Game.Node")
            .Serializable()
            .Field("value", &Node::value)
            .Field("next", &Node::next)
            .With<SerializeReference>()
            .StaticMethod("Save", &SaveNode);
        Class<Leaf, Node>("Game.Leaf").Serializable().Field("leaves", &Leaf::leaves);
        // The field graph has no SerializeReference, so the graph is stored within its owner while
        // the links inside it are references.
        Class<GraphOwner, MonoBehaviour>("Game.GraphOwner")
            .Field("graph", &GraphOwner::graph)
            .Field("place", &GraphOwner::place)
            .Field("objects", &GraphOwner::objects)
            .Method("Summary", &GraphOwner::Summary)
            .Method("Scribble", &GraphOwner::Scribble)
            .Method("Portray", &GraphOwner::Portray);
        Class<Notebook, MonoBehaviour>("Game.Notebook")
            .Field("fields", &Notebook::fields)
            .Field("place", &Notebook::place)
            .Field("reader", &Notebook::reader)
            .Field("objects", &Notebook::objects);
        Class<Graph, System::Object>("Game.Graph")
            .Serializable()
            .Field("first", &Graph::first)
            .With<SerializeReference>()
            .Field("second", &Graph::second)
            .With<SerializeReference>()
            .Field("others", &Graph::others)
            .With<SerializeReference>()
            .Method("Summary", &Graph::Summary);

        // Naming the interface tells those who store the object that it wants the two callbacks.
        Class<Witness, System::Object>("Game.Witness")
            .Serializable()
            .Implements<ISerializationCallbackReceiver>()
            .Field("id", &Witness::id)
            .Method("OnBeforeSerialize", &Witness::OnBeforeSerialize)
            .Method("OnAfterDeserialize", &Witness::OnAfterDeserialize);
        Class<Witnesses, Witness>("Game.Witnesses")
            .Field("inner", &Witnesses::inner)
            .Field("shared", &Witnesses::shared)
            .With<SerializeReference>();

        // Registers fifteen classes by recursion, from Game.Deep0 to the empty Game.Deep14.
        DeclareDeep<0>();
    }
} s_Declarations;

} // namespace
