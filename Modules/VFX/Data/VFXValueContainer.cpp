/*
 * Keeps the values of an effect as words, with lists beside them for what doesn't fit into words.
 * A setter overwrites the list entry that the word already names, or else appends one and writes
 * its place into the word. Getters compare the place with the size of the list, so a word that was
 * only filled counts as having no entry. Single entries are never removed: the lists shrink only
 * in `Clear`, together with the words that point into them.
 */
#include "Modules/VFX/Data/VFXValueContainer.h"

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

VFXValueContainer::VFXValueContainer(MemLabelId label)
    : m_Words(label), m_Curves(label), m_Gradients(label), m_Objects(label), m_GraphicsBuffers(label), m_Caches(label)
{
}

void VFXValueContainer::Clear()
{
    m_Words.clear_dealloc();
    m_Curves.clear_dealloc();
    m_Gradients.clear_dealloc();
    m_Objects.clear_dealloc();
    m_GraphicsBuffers.clear_dealloc();
    m_Caches.clear_dealloc();
}

// --- Curves and gradients ---

namespace
{
// A fresh word must hold a place beyond the end of the list, or it would share another value's
// entry. Take 0xFFFFFFFF and an empty list: the place 0x3FFFFFFF is too high, so the value is
// appended at 0 and the word becomes 0xC0000000. The next call finds place 0 and overwrites it.
template <class T>
void SetInList(uint32_t& word, dynamic_array<T>& list, const T& value)
{
    constexpr uint32_t kMask = VFXValueContainer::kCurveIndexMask;
    uint32_t index = word & kMask;
    if (index < list.size())
        list[index] = value;
    else
    {
        index = uint32_t(list.size());
        list.push_back(value);
    }
    word = (word & ~kMask) | index | VFXValueContainer::kHasChanged;
}

template <class T>
const T* GetFromList(uint32_t word, const dynamic_array<T>& list)
{
    const uint32_t index = word & VFXValueContainer::kCurveIndexMask;
    // The pointer leads into the list, so it holds only until the list grows.
    return index < list.size() ? &list[index] : nullptr;
}
} // namespace

void VFXValueContainer::Set(uint32_t index, const AnimationCurve& curve)
{
    SetInList(m_Words[index], m_Curves, curve);
}

void VFXValueContainer::Set(uint32_t index, const Gradient& gradient)
{
    SetInList(m_Words[index], m_Gradients, gradient);
}

const AnimationCurve* VFXValueContainer::GetAnimationCurve(uint32_t index) const
{
    return GetFromList(m_Words[index], m_Curves);
}

const Gradient* VFXValueContainer::GetGradient(uint32_t index) const
{
    return GetFromList(m_Words[index], m_Gradients);
}

// --- Objects ---

void VFXValueContainer::SetObject(uint32_t index, int32_t instanceID)
{
    Object* object = Object::IDToPointer(instanceID);
    if (Mesh* mesh = dynamic_object_cast<Mesh>(object); mesh && mesh->CanAccess())
        mesh->AddVertexBufferComputeTarget();
    // If no object has this ID, the entry gets ID 0 instead of the given one, so `ResolveObjects`
    // can't find it later.
    SetObjectEntry(index, object ? ObjectEntry{object, object->GetInstanceID()} : ObjectEntry());
}

void VFXValueContainer::SetObjectEntry(uint32_t index, const ObjectEntry& entry)
{
    uint32_t& word = m_Words[index];
    // The low 24 bits of the word are the place of the object, the top byte is the place of its
    // cache.
    const uint32_t place = word & kObjectIndexMask;
    if (place >= m_Objects.size())
    {
        // The third object gives 0xFF000002: place 2, no cache.
        word = kNoCache << 24 | uint32_t(m_Objects.size());
        m_Objects.push_back(entry);
        return;
    }
    const uint32_t cache = word >> 24;
    // The cached matrices belong to the old renderer. Setting the same object again keeps them.
    if (cache < m_Caches.size() && m_Objects[place].instanceID != entry.instanceID)
        m_Caches[cache] = VFXSkinnedMeshCache();
    m_Objects[place] = entry;
}

const VFXValueContainer::ObjectEntry& VFXValueContainer::GetObjectEntry(uint32_t index) const
{
    static constexpr ObjectEntry kEmpty;
    const uint32_t place = m_Words[index] & kObjectIndexMask;
    return place < m_Objects.size() ? m_Objects[place] : kEmpty;
}

void VFXValueContainer::ResolveObjects()
{
    // The IDs stay as they are, so an object that comes back under its ID is found again.
    for (ObjectEntry& entry : m_Objects)
        entry.object = Object::IDToPointer(entry.instanceID);
}

VFXSkinnedMeshCache* VFXValueContainer::GetSkinnedMeshCache(uint32_t index)
{
    uint32_t& word = m_Words[index];
    if (word >> 24 >= m_Caches.size())
    {
        // Places go from 0 to 254, since 255 in the top byte means none. A value without an object
        // gets no cache either.
        if (m_Caches.size() == kNoCache || (word & kObjectIndexMask) >= m_Objects.size())
            return nullptr;
        word = (word & kObjectIndexMask) | uint32_t(m_Caches.size()) << 24;
        m_Caches.emplace_back();
    }
    return &m_Caches[word >> 24];
}

// --- Graphics buffers ---

void VFXValueContainer::SetGraphicsBuffer(uint32_t index, GraphicsBuffer* buffer)
{
    uint32_t* const words = GetWords(index);
    const GraphicsBufferEntry entry{SharedObjectRef<GraphicsBuffer>(buffer)};
    // The kind is tested first: for a mesh's buffer the first word is an instance ID, which could
    // pass for a place.
    if (words[2] == kHeldBuffer && words[0] < m_GraphicsBuffers.size())
    {
        m_GraphicsBuffers[words[0]] = entry;
        return;
    }
    words[2] = kHeldBuffer;
    words[0] = uint32_t(m_GraphicsBuffers.size());
    m_GraphicsBuffers.push_back(entry);
}

const VFXValueContainer::GraphicsBufferEntry& VFXValueContainer::GetGraphicsBuffer(uint32_t index) const
{
    static const GraphicsBufferEntry s_Empty;
    const uint32_t* const words = GetWords(index);
    return words[2] == kHeldBuffer && words[0] < m_GraphicsBuffers.size() ? m_GraphicsBuffers[words[0]] : s_Empty;
}

// --- From one effect to another ---

void VFXValueContainer::CopyValue(uint32_t destinationIndex, uint32_t sourceIndex, uint32_t type,
                                  const VFXValueContainer& source)
{
    // Places mean something only in their own container. So curves, gradients, objects and buffers
    // are read from the source and set here anew, and only plain values are copied word by word.
    switch (type)
    {
    case kVFXValueBoolean:
        Set(destinationIndex, source.Get<bool>(sourceIndex));
        break;
    case kVFXValueCurve:
        // A source without a curve leaves the destination as it was.
        if (const AnimationCurve* curve = source.GetAnimationCurve(sourceIndex))
            Set(destinationIndex, *curve);
        break;
    case kVFXValueColorGradient:
        if (const Gradient* gradient = source.GetGradient(sourceIndex))
            Set(destinationIndex, *gradient);
        break;
    case kVFXValueGraphicsBuffer:
        SetGraphicsBuffer(destinationIndex, source.GetGraphicsBuffer(sourceIndex).buffer.Get());
        break;
    default:
        if (IsPlainValueType(type))
            std::copy_n(source.GetWords(sourceIndex), GetVFXValueTypeSize(type), GetWords(destinationIndex));
        else if (IsObjectValueType(type))
            SetObject(destinationIndex, source.GetObjectInstanceID(sourceIndex));
        else
            LogError("Invalid value type: %d", type);
    }
}
