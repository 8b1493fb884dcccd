/*
 * Collects small changes that make the objects of a scene disagree, and hands them to ReadEachWay
 * to run a reader under them. Collecting only records functions; a change is made when its
 * function is called, which then reads and undoes it. The functions point into the scene and the
 * finder, so both must outlive them, and the scene must be whole again before the next one runs.
 */
#include "Tests/Damage/Contradictions.h"

#include "Tests/Damage/DamagedNumbers.h"

#include <algorithm>
#include <utility>

using namespace GameData;

namespace
{
/// Collects ways to make the objects of a scene contradict each other.
class ContradictionFinder
{
public:
    /// Calls the function while the scene is so, and mends it again.
    using Way = std::function<void(const std::function<void()>& read)>;
    std::vector<Way> ways;

    // Keeps the first two objects of each class as targets for wrong references.
    explicit ContradictionFinder(SerializedFile& scene) : m_Scene(scene)
    {
        constexpr ptrdiff_t kOfEachClass = 2;
        for (const StoredObject& object : scene.objects)
            if (std::ranges::count(m_Targets, object.className, &Target::className) < kOfEachClass)
                m_Targets.push_back({object.className, {0, object.pathID}});
    }

    void Find(size_t index)
    {
        StoredObject& object = m_Scene.objects[index];
        ways.push_back(
            [this, index](const auto& read)
            {
                // Has to return to the same index, since other ways find their objects by index.
                StoredObject missing = std::move(m_Scene.objects[index]);
                m_Scene.objects.erase(m_Scene.objects.begin() + ptrdiff_t(index));
                read();
                m_Scene.objects.insert(m_Scene.objects.begin() + ptrdiff_t(index), std::move(missing));
            });
        // Puts a second object with the same ID at the end.
        ways.push_back([this, index](const auto& read) { ReadWithTwin(m_Scene.objects[index], read); });
        if (!object.fields.empty() && object.fields[0].name == "m_GameObject")
            ways.push_back(
                [this, index](const auto& read)
                {
                    // The copy gets an ID 2^20 higher and is added to the component list of the
                    // owner it already names, so list and copy agree but the owner has one
                    // component too many. Without that owner in the scene, this way reads nothing.
                    StoredObject twin = m_Scene.objects[index];
                    twin.pathID += 1 << 20;
                    const int64_t owner = int64_t(twin.fields[0]["m_PathID"].bits);
                    if (std::ranges::count(m_Scene.objects, owner, &StoredObject::pathID) == 0)
                        return;
                    ReadChanged(
                        m_Scene[{0, owner}]["m_Component"],
                        [&](Field& list) {
                            list.Append()["component"] = ObjectRef{0, twin.pathID};
                        },
                        [&] { ReadWithTwin(twin, read); });
                });
        Find(object.fields, object.pathID);
    }

private:
    struct Target
    {
        std::string className;
        ObjectRef object;
    };

    void ReadWithTwin(StoredObject twin, const std::function<void()>& read)
    {
        m_Scene.objects.push_back(std::move(twin));
        read();
        m_Scene.objects.pop_back();
    }
    static void ReadChanged(Field& field, const std::function<void(Field&)>& change, const std::function<void()>& read)
    {
        // Works on a copy, because clearing a list in place would destroy the fields in it that
        // other ways point to.
        Field changed = field;
        change(changed);
        std::swap(field, changed); // the parts of both stay where they are
        read();
        std::swap(field, changed);
    }
    void Add(Field& field, std::function<void(Field&)> change)
    {
        ways.push_back([&field, change = std::move(change)](const auto& read) { ReadChanged(field, change, read); });
    }

    void Find(std::vector<Field>& fields, int64_t object)
    {
        for (size_t i = 0; i < fields.size(); ++i)
        {
            Field& field = fields[i];
            // Comes before the kinds, so that a reference is exchanged as a whole and not number
            // by number.
            if (field.type.starts_with("PPtr<"))
                AddReferences(field, object);
            else if (field.kind == Field::Kind::Number)
                AddNumbers(field, fields[(i + 1) % fields.size()]);
            else if (field.kind == Field::Kind::ByteArray)
                AddBytes(field);
            else if (field.kind == Field::Kind::Struct)
                Find(field.children, object);
            else
            {
                AddLengths(field);
                Find(field.elements, object);
            }
        }
    }
    void AddReferences(Field& field, int64_t object)
    {
        constexpr size_t kMostTargets = 24;
        std::vector<ObjectRef> targets = {{}, {0, object}, {1, 2}, {0, 1 << 21}};
        // The start moves with the number of ways, so that references share out the targets when
        // there are more than 24. With 30 targets and 100 ways so far, it is 100 % 30 = 10.
        for (size_t i = 0; i < std::min(m_Targets.size(), kMostTargets); ++i)
            targets.push_back(m_Targets[(i + ways.size()) % m_Targets.size()].object);
        for (const ObjectRef& target : targets)
            Add(field, [target](Field& reference) { reference = target; });
    }
    void AddNumbers(Field& field, const Field& next)
    {
        // The last field has the first as its neighbour. A lone field is its own, with equal bits,
        // so nothing is added.
        if (next.kind == Field::Kind::Number && next.bits != field.bits)
            Add(field, [bits = next.bits](Field& number) { number.bits = bits; });
        if (field.type == "float" || field.type == "bool")
            return Add(field, [](Field& number) { number.bits ^= number.type == "float" ? 1U << 31 : 1; });
        const auto sound = int64_t(field.bits);
        // For 5 this tries 0, -1, 6, 4, 10 and 2147483647. The present value is left out, as it
        // would change nothing.
        for (const int64_t value : {int64_t(0), int64_t(-1), sound + 1, sound - 1, sound * 2, int64_t(INT32_MAX)})
            if (value != sound)
                Add(field, [value](Field& number) { number.bits = uint64_t(value); });
    }
    void AddLengths(Field& field)
    {
        // Takes the new element from children and not from the list, so that an empty list can
        // grow too. The changes below need at least one element.
        Add(field, [](Field& list) { list.elements.push_back(list.children[0]); });
        if (field.elements.empty())
            return;
        Add(field, [](Field& list) { list.elements.clear(); });
        Add(field, [](Field& list) { list.elements.pop_back(); });
        Add(field, [](Field& list) { list.elements.push_back(Field(list.elements[0])); });
        Add(field, [](Field& list) { std::ranges::reverse(list.elements); });
    }
    void AddBytes(Field& field)
    {
        // "ab" becomes "ab0123ab", and an empty array becomes "0123".
        Add(field, [](Field& bytes) { bytes.blob += "0123" + bytes.blob; });
        if (field.blob.empty())
            return;
        Add(field, [](Field& bytes) { bytes.blob.clear(); });
        Add(field, [](Field& bytes) { bytes.blob.pop_back(); });
        Add(field, [](Field& bytes) { bytes.blob.resize(bytes.blob.size() / 2); });
    }

    SerializedFile& m_Scene;
    std::vector<Target> m_Targets;
};
} // namespace

// Changes only the first count objects, though wrong references may lead to any kept target of the
// scene. The count must not exceed the number of objects, as Find does not check its index.
void ReadContradictions(SerializedFile& scene, size_t count, const std::function<void()>& read, uint32_t usualCount)
{
    ContradictionFinder finder(scene);
    for (size_t i = 0; i < count; ++i)
        finder.Find(i);
    ReadEachWay(
        finder.ways.size(), [&](uint32_t way) { finder.ways[way](read); }, usualCount);
}
