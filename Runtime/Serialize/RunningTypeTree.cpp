/*
 * Makes the type tree of a native object, a script object or a script class by running the
 * transfer code against a TypeTreeGenerator, and compares and searches such trees. The generating
 * functions look in s_TypeTrees first and build only on a miss; the one for a class makes an
 * instance and hands it to the one for script objects. The comparisons share one recursive walk
 * and differ in how they judge type names. The cache must be emptied when script classes go away,
 * since its keys hold pointers to them.
 */
#include "Runtime/Serialize/RunningTypeTree.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/CommonTypeTreeStrings.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/ScriptHost.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/Serialization/TransferManagedObject.h"
#include "Runtime/Serialize/ConcurrentValueCache.h"
#include "Runtime/Serialize/ManagedTypeName.h"
#include "Runtime/Serialize/TypeTreeGenerator.h"

namespace
{
// The key has no padding, so that its bytes can be hashed.
struct __attribute__((packed, aligned(4))) TypeTreeCacheKey
{
    uint64_t transferFlags;
    ScriptingClassPtr scriptClass; // null: no script
    int32_t persistentTypeID;      // 0: a script object on its own

    bool operator==(const TypeTreeCacheKey&) const = default;
};
// 8 + 8 + 4 bytes. With natural alignment the size would round up to 24, and the four stray bytes
// could make equal keys hash differently.
static_assert(sizeof(TypeTreeCacheKey) == 20);

ConcurrentValueCache<TypeTreeCacheKey, TypeTree> s_TypeTrees(kMemTypeTree);

// Script classes go away with the scripts.
InitializeCleanupRecord s_Record([](void*) { RegisterScriptingClassCacheCallbacks([] {}, &ClearTypeTreeCaches); },
                                 [](void*) { ClearTypeTreeCaches(); }, -999);

bool IsSameName(const char* a, const char* b)
{
    // Within the common strings, equal text means an equal pointer, so the characters need not be
    // read. If either name lies outside, the text decides.
    return IsCommonTypeTreeString(a) && IsCommonTypeTreeString(b) ? a == b : core::string_ref(a) == b;
}

/// Compares node by node. `areTypesEqual` judges two type names.
template <class AreTypesEqual>
bool CompareTrees(TypeTreeIterator a, TypeTreeIterator b, AreTypesEqual areTypesEqual)
{
    // Of the meta flags only the alignment counts, since it moves whatever is stored behind the
    // field.
    if (a->m_ByteSize != b->m_ByteSize || a->m_Version != b->m_Version ||
        (a->m_MetaFlag & kMetaAligned) != (b->m_MetaFlag & kMetaAligned) || !IsSameName(a.Name(), b.Name()) ||
        !areTypesEqual(a.Type(), b.Type()))
        return false;

    a = a.Children();
    b = b.Children();
    for (; a && b; a = a.Next(), b = b.Next())
        if (!CompareTrees(a, b, areTypesEqual))
            return false;
    // Both must run out together: two children against three leave `b` standing, and the trees
    // differ. Children are paired by order, so swapped fields differ too.
    return !a && !b;
}
} // namespace

bool GenerateTypeTree(Object& object, uint64_t flags, TypeTree& tree)
{
    const NativeTypeRecord& type = object.GetType();
    const ManagedHostAttribute* attribute = ManagedHostAttribute::Of(type);
    const ScriptHost* host = attribute ? attribute->getHost(object) : nullptr;
    const ScriptingObjectPtr script = host ? host->GetInstance() : nullptr;

    const TypeTreeCacheKey key = {flags, script ? host->GetClass() : nullptr, type.persistentTypeID};
    if (const std::optional<TypeTree> found = s_TypeTrees.Find(key))
    {
        tree = *found;
        return true;
    }

    // The caller may pass in a tree that was filled before; the generator has to start with an
    // empty one.
    tree = TypeTree();
    TypeTreeGenerator generator(tree, flags, &object, type.instanceSize);
    if (script)
        generator.SetManagedRange(script, scripting_class_instance_size(scripting_object_get_class(script)));
    object.VirtualTransferTypeTree(generator);
    if (host && !script)
        return false; // not kept: another object of the class may have one
    // Another thread may have built the same tree in the meantime. Taking what the cache returns
    // lets both go on with the same one.
    tree = s_TypeTrees.FindOrInsert(key, tree);
    return true;
}

bool GenerateTypeTreeForManagedObject(ScriptingObjectPtr instance, uint64_t flags, TypeTree& tree)
{
    tree = TypeTree();
    if (!instance)
        return false;
    const ScriptingClassPtr scriptClass = scripting_object_get_class(instance);
    const TypeTreeCacheKey key = {flags, scriptClass, 0};
    if (const std::optional<TypeTree> found = s_TypeTrees.Find(key))
    {
        tree = *found;
        return true;
    }

    TypeTreeGenerator generator(tree, flags);
    generator.SetManagedRange(instance, scripting_class_instance_size(scriptClass));
    // The root is opened by hand around the fields of the script, and must be closed before the
    // tree goes into the cache.
    generator.BeginTransfer("Base", scripting_class_get_name(scriptClass), nullptr, kMetaNone);
    TransferManagedObject(generator, instance, scriptClass);
    generator.EndTransfer();
    tree = s_TypeTrees.FindOrInsert(key, tree);
    return true;
}

bool GenerateTypeTreeForManagedClass(ScriptingClassPtr scriptClass, uint64_t flags, TypeTree& tree)
{
    if (!scriptClass)
    {
        tree = TypeTree();
        return false;
    }
    // Looked up before an instance is made, as that is needed only to learn the layout. The key is
    // the one used for script objects, so a tree made from an existing instance serves here as
    // well.
    if (const std::optional<TypeTree> found = s_TypeTrees.Find({flags, scriptClass, 0}))
    {
        tree = *found;
        return true;
    }

    const bool isAbstract = scripting_class_is_abstract(scriptClass);
    const ScriptingObjectPtr instance = isAbstract ? nullptr : scripting_object_new(scriptClass);
    if (instance)
        return GenerateTypeTreeForManagedObject(instance, flags, tree);

    core::string name;
    core::JoinNonEmpty(scripting_class_get_namespace(scriptClass), ".", scripting_class_get_name(scriptClass), name);
    if (isAbstract)
        LogWarning("'%s' class is abstract and cannot be instantiated!", name.c_str());
    else
        LogWarning("The class '%s' could not be instantiated!", name.c_str());
    return false;
}

void ClearTypeTreeCaches()
{
    // Trees of purely native types go too; they are built again when next asked for.
    s_TypeTrees.Clear();
}

bool TypeTreesEqual(TypeTreeIterator a, TypeTreeIterator b)
{
    return CompareTrees(a, b, &IsSameName);
}

bool TypeTreesCompatible(TypeTreeIterator a, TypeTreeIterator b)
{
    const auto findClass = [](const char* typeName) -> ScriptingClassPtr
    {
        ManagedTypeName name;
        return ParseManagedTypeName(typeName, name)
                   ? FindScriptingClass(name.assemblyName.c_str(), name.nameSpace.c_str(), name.className.c_str())
                   : nullptr;
    };
    // Only the type names are judged more loosely; sizes, versions, names and alignment must still
    // agree. The order of the arguments matters: a class in `a` may derive from the one in `b`,
    // not the other way round.
    return CompareTrees(a, b,
                        [&](const char* typeOfA, const char* typeOfB)
                        {
                            if (IsSameName(typeOfA, typeOfB))
                                return true;
                            // Reached only when the names differ. A name that does not parse, or
                            // whose class is not found, gives null and so counts as a mismatch.
                            const ScriptingClassPtr classOfA = findClass(typeOfA), classOfB = findClass(typeOfB);
                            return classOfA && classOfB && scripting_class_is_subclass_of(classOfA, classOfB);
                        });
}

bool ObjectTypeTreesCompatible(Object& a, Object& b, uint64_t flags)
{
    constexpr uint64_t kForComparison = 0x800000000;
    if (a.HasScriptData() != b.HasScriptData())
        return false;
    TypeTree treeOfA, treeOfB;
    // The added flag is part of the cache key, so these trees are kept apart from those made
    // without it.
    GenerateTypeTree(a, flags | kForComparison, treeOfA);
    GenerateTypeTree(b, flags | kForComparison, treeOfB);
    return TypeTreesCompatible(treeOfA.Root(), treeOfB.Root());
}

TypeTreeIterator FindTypeTreeNodeByPath(TypeTreeIterator node, core::string_ref path)
{
    const size_t dot = path.find('.');
    const core::string_ref name = path.substr(0, dot);
    // For "m_LocalPosition.x" the dot is at 15: the child "m_LocalPosition" is found here, then
    // "x" among its children. The first child of that name decides, even if the rest of the path
    // fails inside it and a later sibling has the same name.
    for (node = node.Children(); node; node = node.Next())
        if (name == node.Name())
            return dot == path.npos ? node : FindTypeTreeNodeByPath(node, path.substr(dot + 1));
    return node;
}
