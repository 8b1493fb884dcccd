/*
 * Builds the contents of a scene: game objects with their transforms, components, script instances
 * and shared assets. AddGameObject() makes the pair of objects that components are hung on;
 * AddComponent() and AddBehaviour() then put the owner's fields in front of a component's own,
 * store it and list it in its owner. Script instances take the same path after ScriptInstance()
 * has rewritten their fields in the form that scripts use. Parents and owners are looked up in the
 * file that is passed, so they have to be in it before their children and components are added.
 */
#include "GameData/Scene.h"

#include "GameData/SceneComponents.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <set>
#include <stdexcept>

namespace GameData
{

// Multiplies one quaternion per axis, stored as x, y, z, w. Each turn becomes the right-hand
// factor, which acts on a vector first, so the axes are visited as y, x, z to turn in the order z,
// x, y. For {0, 90, 0}, half is pi / 4 and the result is about {0, 0.707, 0, 0.707}.
std::array<float, 4> Euler(const std::array<float, 3>& degrees)
{
    std::array<float, 4> result = {0, 0, 0, 1};
    // Around z first, then x, then y.
    for (const int axis : {1, 0, 2})
    {
        // A quaternion holds the sine and cosine of half the angle, hence 360 and not 180.
        const float half = degrees[size_t(axis)] * std::numbers::pi_v<float> / 360;
        std::array<float, 4> turn = {0, 0, 0, std::cos(half)};
        turn[size_t(axis)] = std::sin(half);
        const auto [ax, ay, az, aw] = result;
        const auto [bx, by, bz, bw] = turn;
        result = {aw * bx + ax * bw + ay * bz - az * by, aw * by + ay * bw + az * bx - ax * bz,
                  aw * bz + az * bw + ax * by - ay * bx, aw * bw - ax * bx - ay * by - az * bz};
    }
    return result;
}

GameObjectRef AddGameObject(SerializedFile& file, std::string name, const Placement& placement)
{
    // Both are reserved before either object is built, because the two refer to each other.
    const GameObjectRef result = {file.Reserve(), file.Reserve()};
    Field component = Struct("data", "ComponentPair", {Reference("component", "Component", result.transform)});
    file.Add({.classID = 1,
              .className = "GameObject",
              .fields = {Sequence("m_Component", "vector", component, {component}, 0x10000041),
                         UInt("m_Layer", placement.layer), String("m_Name", std::move(name)),
                         UInt16("m_Tag", placement.tag), Bool("m_IsActive", placement.isActive)},
              .version = 6,
              .pathID = result.gameObject.pathID});
    StoredObject transform = {.classID = 4,
                              .className = "Transform",
                              .fields = {Reference("m_GameObject", "GameObject", result.gameObject, 0x41),
                                         Quaternion("m_LocalRotation", placement.rotation, 0x200000),
                                         Vector3("m_LocalPosition", placement.position, 0x200000),
                                         Vector3("m_LocalScale", placement.scale, 0x200000).Align(),
                                         References("m_Children", "Transform", {}, 0x41),
                                         Reference("m_Father", "Transform", placement.parent.transform, 1)},
                              .version = 2,
                              .pathID = result.transform.pathID};
    // A RectTransform keeps the fields of a Transform and has five more, which must follow
    // "m_Father".
    if (const std::optional<RectPlacement>& rect = placement.rect)
    {
        transform.classID = 224;
        transform.className = "RectTransform";
        for (const auto& [name, value] :
             {std::pair("m_AnchorMin", rect->anchorMin), std::pair("m_AnchorMax", rect->anchorMax),
              std::pair("m_AnchoredPosition", rect->anchoredPosition), std::pair("m_SizeDelta", rect->sizeDelta),
              std::pair("m_Pivot", rect->pivot)})
            transform.fields.push_back(Vector2(name, value, 0x200000));
    }
    file.Add(std::move(transform));
    // The link is kept on both sides: "m_Father" in the child, "m_Children" in the parent. A path
    // ID of 0 stands for no parent and leaves a root object.
    if (placement.parent.transform.pathID != 0)
        file[placement.parent.transform]["m_Children"].Append() = result.transform;
    return result;
}

// Stores the component first, since the owner's list needs its reference. An owner with path ID 0,
// as AddScriptAsset() passes, has no list to extend.
static ObjectRef AddWholeComponent(SerializedFile& file, const GameObjectRef& owner, StoredObject component)
{
    const ObjectRef result = file.Add(std::move(component));
    if (owner.gameObject.pathID != 0)
        file[owner]["m_Component"].Append()["component"] = result;
    return result;
}

/// Components that can't be switched off, or that do so in a way of their own.
constexpr std::string_view kOtherComponents =
    " BillboardRenderer BoxCollider CanvasRenderer CapsuleCollider CharacterController CharacterJoint "
    "ConfigurableJoint FixedJoint HingeJoint LODGroup LineRenderer MeshCollider MeshFilter MeshRenderer "
    "OcclusionArea OcclusionPortal ParticleSystem ParticleSystemRenderer Rigidbody Rigidbody2D "
    "SkinnedMeshRenderer SphereCollider SpringJoint SpriteMask SpriteRenderer SpriteShapeRenderer TerrainCollider "
    "TextMesh TilemapRenderer TrailRenderer Tree VFXRenderer WheelCollider ";

// The blanks around the name make only whole words match: "Mesh" isn't found, although
// "MeshFilter" is in the list. A class that the list lacks counts as a behaviour, so a new
// component without the common "m_Enabled" has to be entered there.
static bool IsBehaviour(const StoredObject& component)
{
    return kOtherComponents.find(" " + component.className + " ") == std::string_view::npos;
}

// The check comes before anything is stored, so the file is unchanged when it throws. Renderers
// belong here although they can be switched off: RendererFields() already brings their
// "m_Enabled".
ObjectRef AddComponent(SerializedFile& file, const GameObjectRef& owner, StoredObject component)
{
    if (IsBehaviour(component))
        throw std::invalid_argument(component.className + " is a behaviour: AddBehaviour() adds it");
    return AddWholeComponent(file, owner, AsComponent(std::move(component), owner));
}

// The opposite check keeps a listed class from getting an "m_Enabled" that its layout lacks or
// already has. Script instances pass, as "MonoBehaviour" isn't in the list.
ObjectRef AddBehaviour(SerializedFile& file, const GameObjectRef& owner, StoredObject behaviour, bool isEnabled)
{
    if (!IsBehaviour(behaviour))
        throw std::invalid_argument(behaviour.className + " is no behaviour: AddComponent() adds it");
    return AddWholeComponent(file, owner, AsBehaviour(std::move(behaviour), owner, isEnabled));
}

/// Types that scripts store like the engine does; others are classes of the game.
static bool IsEngineType(const std::string& type)
{
    static const std::set<std::string> types = {"string",      "Vector2f",   "Vector3f",     "Vector4f",
                                                "Quaternionf", "ColorRGBA",  "int2_storage", "int3_storage",
                                                "BitField",    "Rectf",      "RectInt",      "AABB",
                                                "BoundsInt",   "Matrix4x4f", "Hash128",      "SphericalHarmonicsL2",
                                                "RectOffset",  "GUIStyle",   "Gradient",     "AnimationCurve"};
    return types.contains(type);
}

/// Scripts call a boolean "UInt8", pad every small number, name referenced classes with a "$", and give an array of
/// their own classes the class's type.
static void AdaptToScripts(Field& field, bool isElement = false)
{
    if (field.kind == Field::Kind::Number)
    {
        if (field.type == "bool")
        {
            field.type = "UInt8";
            field.metaFlags |= 0x100;
        }
        // Elements of an array lie close together; the vector around them is padded as a whole
        // instead.
        field.aligned |= field.width < 4 && !isElement;
        return;
    }
    if (IsEngineType(field.type) || field.type.starts_with("managedRef"))
        return;
    if (field.type.starts_with("PPtr<"))
    {
        // Position 5 is just behind "PPtr<": "PPtr<Texture>" becomes "PPtr<$Texture>". A second
        // pass would insert another "$", so a field may be adapted only once.
        field.type.insert(5, "$");
        return;
    }
    if (field.type != "vector")
    {
        for (Field& child : field.children)
            AdaptToScripts(child);
        return;
    }

    // The array's first child describes an element even when there are none, so it is adapted
    // along with the stored elements to keep them alike. The type is noted before that, because
    // adapting can change it: in a vector of vectors of "Foo", the inner one becomes "Foo", but
    // the outer one stays "vector".
    Field& array = field.children.front();
    Field& element = array.children.front();
    const std::string elementType = element.type;
    AdaptToScripts(element, true);
    for (Field& value : array.elements)
        AdaptToScripts(value, true);
    if (element.kind == Field::Kind::Number)
    {
        // A vector of bools is padded and takes over their 0x100 flag; one of 32-bit integers
        // isn't padded.
        field.aligned = element.width < 4;
        field.metaFlags |= element.metaFlags;
    }
    else if (!IsEngineType(elementType))
    {
        array.aligned = false;
        if (!elementType.starts_with("PPtr<"))
            field.type = elementType;
    }
}

// Works on its own copy, so a caller that doesn't move its fields in keeps them unadapted.
static std::vector<Field> AdaptToScripts(std::vector<Field> fields)
{
    for (Field& field : fields)
        AdaptToScripts(field);
    return fields;
}

// The type's prefix "managedRef" makes AdaptToScripts() leave the field alone. The id has to be
// that of a ManagedObject passed along with the script's fields.
Field ManagedReference(std::string name, int64_t id)
{
    Field field = Struct(std::move(name), "managedReference", {SInt64("rid", id)});
    field.typeFlags = 2;
    return field;
}

Field ManagedReferences(std::string name, std::string className, const std::vector<int64_t>& ids)
{
    const auto describe = [](int64_t id)
    {
        Field item = ManagedReference("data", id);
        item.type = "managedRefArrayItem";
        return item;
    };
    Field field = Vector(std::move(name), ids, describe);
    field.type = std::move(className);
    field.typeFlags = 8;
    // Has to be done here: with its type no longer "vector", the field doesn't reach the branch of
    // AdaptToScripts() that does this for other arrays of classes.
    field["Array"].aligned = false;
    return field;
}

/// The block behind a script's fields that holds the objects which they refer to.
static Field ReferencesBlock(const std::vector<ManagedObject>& objects)
{
    // The fields are adapted here, on a copy, so the finished block must not go through
    // AdaptToScripts() again.
    const auto describe = [](const ManagedObject& object)
    {
        return Struct("data", "ReferencedObject",
                      {SInt64("rid", object.id),
                       Struct("type", "ReferencedManagedType",
                              {String("class", object.className), String("ns", object.namespaceName),
                               String("asm", object.assembly)},
                              0x200000),
                       Struct("data", "ReferencedObjectData", AdaptToScripts(object.fields))});
    };
    Field block =
        Struct("references", "ManagedReferencesRegistry", {Int("version", 2), Vector("RefIds", objects, describe)}, 1);
    block.typeFlags = 4;
    return block;
}

static StoredObject ScriptInstance(SerializedFile& file, std::string name, ObjectRef script, std::vector<Field> fields,
                                   std::vector<ManagedObject> managedObjects)
{
    StoredObject object = {.classID = 114, .className = "MonoBehaviour"};
    object.scriptType = file.AddScriptType(script);
    // Tells scripts apart by their reference, with the 64-bit path ID split into its low and high
    // half: file 1, path ID 0x100000002 gives {1, 2, 1, 1}.
    object.scriptHash = {uint32_t(script.file), uint32_t(script.pathID), uint32_t(script.pathID >> 32), 1};
    object.fields = {Reference("m_Script", "MonoScript", script), String("m_Name", std::move(name), 0x80001)};
    for (Field& field : AdaptToScripts(std::move(fields)))
        object.fields.push_back(std::move(field));
    if (managedObjects.empty())
        return object;

    // Sorted by id, so the stored order doesn't depend on the caller's. The block must be built
    // before the loop below, which moves the names and fields out of the objects.
    std::sort(managedObjects.begin(), managedObjects.end(), [](auto& a, auto& b) { return a.id < b.id; });
    object.fields.push_back(ReferencesBlock(managedObjects));
    for (ManagedObject& managed : managedObjects)
    {
        const int32_t type =
            file.AddReferenceType({std::move(managed.className), std::move(managed.namespaceName),
                                   std::move(managed.assembly), AdaptToScripts(std::move(managed.fields))});
        // Several objects may share a type; the instance lists it once, in order of first use.
        if (std::find(object.referenceTypes.begin(), object.referenceTypes.end(), type) == object.referenceTypes.end())
            object.referenceTypes.push_back(type);
    }
    return object;
}

ObjectRef AddScriptComponent(SerializedFile& file, const GameObjectRef& owner, ObjectRef script,
                             std::vector<Field> fields, std::vector<ManagedObject> managedObjects)
{
    return AddBehaviour(file, owner, ScriptInstance(file, "", script, std::move(fields), std::move(managedObjects)));
}

// The empty owner leaves "m_GameObject" a null reference, and no game object lists the instance.
ObjectRef AddScriptAsset(SerializedFile& file, std::string name, ObjectRef script, std::vector<Field> fields,
                         std::vector<ManagedObject> managedObjects)
{
    return AddBehaviour(file, {},
                        ScriptInstance(file, std::move(name), script, std::move(fields), std::move(managedObjects)));
}

// "m_Name" is the part behind the last slash, "Inner" for "Outer/Inner", while "m_ClassName" keeps
// the whole. Without a slash, rfind() returns npos, and npos + 1 wraps to 0, which takes the full
// name.
StoredObject MonoScript(std::string className, std::string namespaceName, std::string assembly, int32_t executionOrder)
{
    return {.classID = 115,
            .className = "MonoScript",
            .fields = {String("m_Name", className.substr(className.rfind('/') + 1), 0x80001),
                       Int("m_ExecutionOrder", executionOrder, 0x10), Hash("m_PropertiesHash", {}, 0x10),
                       String("m_ClassName", className, 0x10), String("m_Namespace", std::move(namespaceName), 0x10),
                       String("m_AssemblyName", std::move(assembly), 0x10)},
            .version = 7};
}

Scene::Scene(std::string path, std::string sharedAssetsPath) : path(std::move(path))
{
    // The order of these calls sets the file numbers: 1 for the managers' assets, 2 for the shared
    // assets. FromScene() relies on the 2.
    objects.AddExternal("globalgamemanagers.assets");
    objects.AddExternal(std::move(sharedAssetsPath));
    sharedAssets.AddExternal("globalgamemanagers.assets");
    // Must come before the first AddAsset(), which would otherwise take this number.
    sharedAssets.Reserve(); // for the PreloadData
}

ObjectRef Scene::AddAsset(StoredObject asset)
{
    return FromScene(sharedAssets.Add(std::move(asset)));
}

// Replaces the file number whatever it was, so it suits only objects that are in the shared assets
// themselves, not those that they refer to in other files.
ObjectRef FromScene(const ObjectRef& sharedAsset)
{
    return {2, sharedAsset.pathID};
}

} // namespace GameData
