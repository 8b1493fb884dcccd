#include "GameData/DataFolderCheck.h"

#include "GameData/DataFolder.h"
#include "GameData/KeyNames.h"

#include <algorithm>
#include <map>
#include <set>
#include <stdexcept>
#include <unordered_map>

namespace GameData
{
namespace
{
/// Classes that a reference to another class may lead to. Most classes have a name that ends like that of their base,
/// as "RectTransform" does; these don't.
constexpr std::pair<std::string_view, std::string_view> kOtherChildren[] = {
    {"Collider", "CharacterController"},
    {"GridLayout", "Grid Tilemap"},
    {"Motion", "AnimationClip"},
    {"RuntimeAnimatorController", "AnimatorController AnimatorOverrideController"},
    {"Texture", "CubemapArray Texture2DArray Texture3D"}};
constexpr std::string_view kBasesOfMany = "Behaviour Component NamedObject Object";
/// Fields that want something else than their type says.
constexpr std::pair<std::string_view, std::string_view> kWanted[] = {{"m_PlayableAsset", "MonoBehaviour"}};

/// The components that another one needs beside it on its game object. When scripts add that one, the engine brings the
/// others by itself.
constexpr std::pair<std::string_view, std::string_view> kNeeds[] = {{"CanvasRenderer", "RectTransform"},
                                                                    {"Cloth", "SkinnedMeshRenderer"},
                                                                    {"CompositeCollider2D", "Rigidbody2D"},
                                                                    {"ConstantForce", "Rigidbody"},
                                                                    {"ConstantForce2D", "Rigidbody2D"},
                                                                    {"Joint", "Rigidbody"},
                                                                    {"Joint2D", "Rigidbody2D"},
                                                                    {"ParticleSystem", "ParticleSystemRenderer"},
                                                                    {"TextMesh", "MeshRenderer"},
                                                                    {"TilemapCollider2D", "Tilemap"},
                                                                    {"TilemapRenderer", "Tilemap"}};

class Checker
{
public:
    void Add(const std::string& fileName, const SerializedFile& file)
    {
        auto& objects = m_Objects[fileName];
        for (const StoredObject& object : file.objects)
        {
            objects[object.pathID] = &object;
            m_Classes.insert(object.className);
            if (object.className == "Font")
                for (const Field& font : FindField(object, "m_FallbackFonts")->children[0].elements)
                    m_FallbackFonts.insert(int64_t(font.children[1].bits));
        }
    }

    /// Checks a file. References to files that were not added may lead to anything.
    void Check(const std::string& fileName, const SerializedFile& file)
    {
        m_FileNames = {fileName};
        for (const External& external : file.externals)
            m_FileNames.push_back(external.path);
        for (const StoredObject& object : file.objects)
        {
            m_Owner = &object;
            for (const Field& field : object.fields)
                Check(field, field.name);
            if (object.className == "GameObject")
                CheckComponents();
            if (object.className == "InputManager")
                CheckKeys();
            if (object.className == "Font" && !Names("m_Texture") && !Names("m_DefaultMaterial") &&
                !m_FallbackFonts.contains(object.pathID)) // their letters go into the texture of the other font
                Refuse("letters are drawn into a texture, which the font or its material must have");
            if (object.className.starts_with("VisualEffect") && m_Classes.contains("BuildSettings") &&
                !m_Classes.contains("VFXManager")) // bundles have no managers at all
                Refuse("effects need AddVFXManager()");
        }
        CheckLightmaps(file);
    }

private:
    void Check(const Field& field, const std::string& outerName)
    {
        if (field.type.starts_with("PPtr<"))
            return CheckReference(field, outerName);
        for (const std::vector<Field>* inner : {&field.children, &field.elements})
            for (const Field& child : *inner)
                Check(child, outerName);
    }

    void CheckReference(const Field& reference, const std::string& name) const
    {
        const auto file = size_t(reference.children[0].bits);
        const auto pathID = int64_t(reference.children[1].bits);
        if (pathID == 0)
            return;
        if (file >= m_FileNames.size())
            Refuse(name + " refers to file " + std::to_string(file) + ", which isn't listed");
        if (!m_Objects.contains(m_FileNames[file]))
            return;
        std::string wanted = reference.type.substr(5, reference.type.size() - 6);
        if (wanted.starts_with('$')) // in scripts
            wanted.erase(0, 1);
        for (const auto& [field, className] : kWanted)
            if (field == name)
                wanted = className;
        const StoredObject* target = Find(file, pathID);
        if (target && IsA(*target, wanted))
            return;
        const StoredObject* asset = m_FileNames.size() > 2 ? Find(2, pathID) : nullptr;
        Refuse(name + " refers to " + (target ? target->className : "nothing") + ", not " + wanted +
               (file == 0 && asset && IsA(*asset, wanted) ? ": FromScene() names shared assets" : ""));
    }

    bool Names(std::string_view reference) const { return FindField(*m_Owner, reference)->children[1].bits != 0; }

    /// Checks the components of a game object.
    void CheckComponents() const
    {
        std::vector<const StoredObject*> components;
        for (const Field& entry : FindField(*m_Owner, "m_Component")->children[0].elements)
            components.push_back(Find(0, int64_t(entry.children[0].children[1].bits)));
        for (const auto& [className, needed] : kNeeds)
            if (std::ranges::any_of(components, [&](auto* other) { return other->className.ends_with(className); }) &&
                !std::ranges::count(components, needed, &StoredObject::className))
                Refuse(std::string(className) + " needs " + std::string(needed) + " beside it");
        const auto find = [&](std::string_view ending)
        {
            const auto found =
                std::ranges::find_if(components, [&](auto* it) { return it->className.ends_with(ending); });
            return found == components.end() ? "" : (*found)->className;
        };
        for (const auto& [body, collider] :
             {std::pair("Rigidbody", "Collider2D"), std::pair("Rigidbody2D", "Collider")})
            if (!find(body).empty() && !find(collider).empty())
                Refuse(std::string(body) + " doesn't move a " + find(collider));
        const auto isForEffector = [](const StoredObject* component)
        {
            const Field* const used = FindField(*component, "m_UsedByEffector");
            return used && used->bits;
        };
        for (const StoredObject* component : components)
            if (component->className.ends_with("Effector2D") && std::ranges::none_of(components, isForEffector))
                Refuse(component->className + " moves nothing without a collider that has m_UsedByEffector");
    }

    /// Checks the names of keys. The engine would take an unknown name for a key that nobody ever presses.
    void CheckKeys() const
    {
        for (const Field& axis : FindField(*m_Owner, "m_Axes")->children[0].elements)
            for (const Field& field : axis.children)
            {
                const std::string key = field.name.ends_with("Button") ? field.children[0].blob : "";
                if (!key.empty() && !IsKeyName(key))
                    Refuse("there is no key \"" + key + "\" for the axis \"" + axis.children[0].children[0].blob +
                           "\"");
            }
    }

    /// Checks that renderers have lightmaps that exist. Without its lightmap, a renderer is as bright as day.
    void CheckLightmaps(const SerializedFile& scene)
    {
        constexpr uint64_t kFirstWithoutLightmap = 0xFFFE;
        const auto settings = std::ranges::find(scene.objects, "LightmapSettings", &StoredObject::className);
        const size_t count =
            settings == scene.objects.end() ? 0 : FindField(*settings, "m_Lightmaps")->children[0].elements.size();
        for (const StoredObject& object : scene.objects)
        {
            m_Owner = &object;
            const Field* const index = FindField(object, "m_LightmapIndex");
            if (index && index->bits >= count && index->bits < kFirstWithoutLightmap)
                Refuse("lightmap " + std::to_string(index->bits) + " isn't among the " + std::to_string(count) +
                       " of the LightmapSettings");
        }
    }

    /// Returns null if there is none.
    const StoredObject* Find(size_t file, int64_t pathID) const
    {
        const auto objects = m_Objects.find(m_FileNames[file]);
        if (objects == m_Objects.end())
            return nullptr;
        const auto object = objects->second.find(pathID);
        return object == objects->second.end() ? nullptr : object->second;
    }

    bool IsA(const StoredObject& object, const std::string& className) const
    {
        const bool isGameClass = object.className == "MonoBehaviour" && !m_Classes.contains(className);
        const auto* const others =
            std::ranges::find(kOtherChildren, className, [](auto& entry) { return entry.first; });
        const bool isOtherChild =
            others != std::end(kOtherChildren) && others->second.find(object.className) != std::string_view::npos;
        return object.className.ends_with(className) || isGameClass || isOtherChild ||
               kBasesOfMany.find(className) != kBasesOfMany.npos;
    }

    [[noreturn]] void Refuse(const std::string& fault) const
    {
        const StoredObject* named = m_Owner;
        if (const Field* gameObject = FindField(*m_Owner, "m_GameObject"))
            named = Find(0, int64_t(gameObject->children[1].bits));
        const Field* const name = named ? FindField(*named, "m_Name") : nullptr;
        throw std::invalid_argument(m_FileNames[0] + ", " + m_Owner->className + " of \"" +
                                    (name ? name->children[0].blob : "") + "\": " + fault);
    }

    static const Field* FindField(const StoredObject& object, std::string_view name)
    {
        const auto found = std::ranges::find(object.fields, name, &Field::name);
        return found == object.fields.end() ? nullptr : &*found;
    }

    std::map<std::string, std::unordered_map<int64_t, const StoredObject*>> m_Objects; // by their files' names
    std::set<std::string> m_Classes;
    std::set<int64_t> m_FallbackFonts;

    // Of what is checked now:
    std::vector<std::string> m_FileNames; // by the numbers that references give
    const StoredObject* m_Owner = nullptr;
};
} // namespace

void CheckFiles(const std::map<std::string, const SerializedFile*>& files)
{
    Checker checker;
    for (const auto& [name, file] : files)
        checker.Add(name, *file);
    for (const auto& [name, file] : files)
        checker.Check(name, *file);
}

void CheckDataFolder(const DataFolder& data)
{
    SerializedFile managers;
    managers.objects = data.managers;
    managers.AddExternal("globalgamemanagers.assets");
    std::map<std::string, const SerializedFile*> files = {{"globalgamemanagers", &managers},
                                                          {"globalgamemanagers.assets", &data.managerAssets}};
    for (size_t i = 0; i < data.scenes.size(); ++i)
    {
        files["level" + std::to_string(i)] = &data.scenes[i].objects;
        files["sharedassets" + std::to_string(i) + ".assets"] = &data.scenes[i].sharedAssets;
    }
    CheckFiles(files);
}

} // namespace GameData
