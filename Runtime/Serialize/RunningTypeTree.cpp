#include "Runtime/Serialize/RunningTypeTree.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/CommonTypeTreeStrings.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Serialize/ConcurrentValueCache.h"
#include "Runtime/Serialize/TypeTreeGenerator.h"

namespace
{
// Without padding, so that its bytes can be hashed.
struct __attribute__((packed, aligned(4))) TypeTreeCacheKey
{
    uint64_t managedTypeKey; // 0: no script
    uint64_t transferFlags;
    uint64_t classComplement; // of the script class's address
    int32_t persistentTypeID; // 0: a bare script object

    bool operator==(const TypeTreeCacheKey&) const = default;
};
static_assert(sizeof(TypeTreeCacheKey) == 28);

ConcurrentValueCache<TypeTreeCacheKey, TypeTree> s_TypeTrees(kMemTypeTree);

InitializeCleanupRecord s_Record(
    nullptr, [](void*) { ClearTypeTreeCaches(); }, -999);

bool IsSameName(const char* a, const char* b)
{
    return IsCommonTypeTreeString(a) && IsCommonTypeTreeString(b) ? a == b : core::string_ref(a) == b;
}

/// Compares node by node. `areTypesEqual` judges two type names.
template <class AreTypesEqual>
bool CompareTrees(TypeTreeIterator a, TypeTreeIterator b, AreTypesEqual areTypesEqual)
{
    if (a->m_ByteSize != b->m_ByteSize || a->m_Version != b->m_Version ||
        (a->m_MetaFlag & kMetaAligned) != (b->m_MetaFlag & kMetaAligned) || !IsSameName(a.Name(), b.Name()) ||
        !areTypesEqual(a.Type(), b.Type()))
        return false;

    a = a.Children();
    b = b.Children();
    for (; a && b; a = a.Next(), b = b.Next())
        if (!CompareTrees(a, b, areTypesEqual))
            return false;
    return !a && !b;
}
} // namespace

// Provisional: the script part of an object is missing, in its key and in its tree, and so are the trees of script
// objects and classes.
bool GenerateTypeTree(Object& object, uint64_t flags, TypeTree& tree)
{
    const NativeTypeRecord& type = object.GetType();
    tree = s_TypeTrees.GetOrCreate({0, flags, 0, type.persistentTypeID},
                                   [&]
                                   {
                                       TypeTree generated;
                                       TypeTreeGenerator generator(generated, flags, &object, type.instanceSize);
                                       object.VirtualTransferTypeTree(generator);
                                       return generated;
                                   });
    return true;
}

void ClearTypeTreeCaches()
{
    s_TypeTrees.Clear();
}

bool TypeTreesEqual(TypeTreeIterator a, TypeTreeIterator b)
{
    return CompareTrees(a, b, &IsSameName);
}

bool TypeTreesCompatible(TypeTreeIterator a, TypeTreeIterator b)
{
    // Provisional: script classes cannot be found by name yet, so none is known to derive from another.
    return CompareTrees(a, b, &IsSameName);
}

bool ObjectTypeTreesCompatible(Object& a, Object& b, uint64_t flags)
{
    constexpr uint64_t kForComparison = 0x800000000;
    if (a.HasScriptData() != b.HasScriptData())
        return false;
    TypeTree treeOfA, treeOfB;
    GenerateTypeTree(a, flags | kForComparison, treeOfA);
    GenerateTypeTree(b, flags | kForComparison, treeOfB);
    return TypeTreesCompatible(treeOfA.Root(), treeOfB.Root());
}

TypeTreeIterator FindTypeTreeNodeByPath(TypeTreeIterator node, core::string_ref path)
{
    const size_t dot = path.find('.');
    const core::string_ref name = path.substr(0, dot);
    for (node = node.Children(); node; node = node.Next())
        if (name == node.Name())
            return dot == path.npos ? node : FindTypeTreeNodeByPath(node, path.substr(dot + 1));
    return node;
}
