/*
 * Keeps the records of images, classes, fields and methods and answers lookups by name. A
 * declaration only queues its class; the next lookup of an image or a class calls
 * ResolveClasses(), which files the queued classes, links them to each other and computes sizes
 * and offsets. Array and list classes are made on demand from the class of their elements. A
 * recursive mutex guards the registry, while known array classes and implementations are read
 * without it.
 */
#include "Host/ScriptingRuntime/Metadata.h"

#include "Host/ScriptingRuntime/GameAssembly.h"
#include "Host/ScriptingRuntime/Object.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cxxabi.h>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <unordered_set>

namespace Scripting
{

namespace
{

struct Registry
{
    // Guards everything below and the layout of classes. Recursive, since type getters ask for array and list classes.
    std::recursive_mutex mutex;

    std::unordered_set<std::string> texts; // names that have no other home
    std::vector<TrenoxClass*> declared;    // not complete yet
    std::vector<std::unique_ptr<TrenoxImage>> images;
    // Nested classes are filed with dots too: "A.Outer/Inner" has the key "A.Outer.Inner".
    std::unordered_map<const TrenoxImage*, std::unordered_map<std::string, TrenoxClass*>>
        classes; // by "Namespace.Class"
};

// Declarations run during static initialisation, in any order; records are in use until the process ends.
Registry& GetRegistry()
{
    static Registry& s_Registry = *new Registry;
    return s_Registry;
}

std::atomic<bool> s_HasDeclared = false; // some class waits for ResolveClasses()

std::string_view WithoutExtension(std::string_view name)
{
    return name.ends_with(".dll") ? name.substr(0, name.size() - 4) : name;
}

// Replaces getters by the classes and types they return. All classes of the batch must be filed
// before this runs, since a getter may lead to one that was declared later.
void ResolveTypes(TrenoxClass& klass)
{
    if (klass.elementGetter)
        klass.element = klass.elementGetter()->klass;
    if (klass.parentGetter)
    {
        klass.parent = klass.parentGetter()->klass;
        // A class may be declared with an interface as its base. It then gets the class of
        // TrenoxObject as its parent, and the interface is noted in baseInterface for
        // FindImplementation().
        if (klass.parent->IsInterface() && !klass.IsInterface())
        {
            klass.interfaces.push_back(klass.baseInterface = klass.parent);
            klass.parent = ClassOf<TrenoxObject>();
        }
    }
    for (TypeGetter interface : klass.interfaceGetters)
        klass.interfaces.push_back(interface()->klass);
    for (TrenoxField* field : klass.fields)
        field->type = field->typeGetter();
    for (TrenoxMethod* method : klass.methods)
    {
        method->result = method->resultGetter();
        for (TypeGetter parameter : method->parameterGetters)
            method->parameters.push_back(parameter());
    }
    // Only the general code is replaced: a value type with a more specific code keeps it.
    if (klass.type.code == kElementClass && klass.isValueType)
        klass.type.code = kElementValueType;
    klass.byReferenceType.code = klass.type.code;
}

// Derives the alignment of a value type from its size, as the largest of 8, 4, 2 and 1 that
// divides it: 12 bytes give 4, 6 bytes give 2. References are aligned like pointers.
size_t AlignmentOf(const TrenoxClass& klass)
{
    if (!klass.isValueType)
        return alignof(void*);
    size_t size = klass.DataSize();
    return size % 8 == 0 ? 8 : size % 4 == 0 ? 4 : size % 2 == 0 ? 2 : 1;
}

// Computes the size of a class and the offsets of its fields, after those of its parent and of the
// value types within it. A class that already has a size keeps it and its offsets; only
// hasReferences is worked out for it.
void LayOut(TrenoxClass& klass)
{
    if (klass.state == TrenoxClass::kComplete)
        return;
    // Coming back to an unfinished class means that its parents or its fields of value types lead
    // to itself, so its size would be infinite. Fields that are references aren't followed, so a
    // class may well refer to itself.
    if (klass.state == TrenoxClass::kLayingOut)
    {
        fprintf(stderr, "Class %s contains itself.\n", klass.FullName().c_str());
        abort();
    }
    klass.state = TrenoxClass::kLayingOut;
    if (klass.parent)
        LayOut(*klass.parent);

    bool hasType = klass.instanceSize != 0;
    if (!hasType)
    {
        // Fields follow those of the parent, but a value type starts right after the header,
        // whatever its parent is.
        klass.instanceSize = klass.parent && !klass.isValueType ? klass.parent->instanceSize : kObjectHeaderSize;
        // Without a construct function of its own, the class takes over all three members from its
        // parent, which is complete by now.
        if (klass.parent && !klass.construct)
        {
            klass.construct = klass.parent->construct;
            klass.finalize = klass.parent->finalize;
            klass.constructAtBirth = klass.parent->constructAtBirth;
        }
    }
    klass.hasReferences |= klass.parent && klass.parent->hasReferences;
    for (TrenoxField* field : klass.fields)
    {
        TrenoxClass& fieldClass = *field->type->klass;
        if (field->IsStatic())
            continue;
        if (fieldClass.isValueType)
            LayOut(fieldClass);
        // A reference counts by itself, a value type only if there are references within it. This
        // is why the field's class had to be laid out first.
        klass.hasReferences |= !fieldClass.isValueType || fieldClass.hasReferences;
        if (hasType)
            continue;
        size_t alignment = AlignmentOf(fieldClass);
        // Rounds up to the next multiple of the alignment: after 20 bytes, a value of 8 bytes goes
        // to (20 + 7) / 8 * 8 = 24, and the instance grows to 32.
        field->offset = (klass.instanceSize + alignment - 1) / alignment * alignment;
        klass.instanceSize = field->offset + fieldClass.SizeAsElement();
    }
    klass.state = TrenoxClass::kComplete;
}

} // namespace

// --- Declaring classes ---

void AddClass(TrenoxClass* klass, std::string_view name, const char* assembly)
{
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    klass->assembly = assembly;
    // A nested class has its declaring class in the place of the namespace until it is resolved.
    std::string path(name);
    // "A.Outer/Inner" becomes the name "Inner" in the namespace "A.Outer". The flag tells
    // ResolveClasses() that this namespace is really a class.
    if (path.find('/') != path.npos)
    {
        klass->flags = (klass->flags & ~kClassPublic) | kClassNestedPublic;
        std::replace(path.begin(), path.end(), '/', '.');
    }
    size_t dot = path.rfind('.');
    klass->name = KeepText(path.substr(dot + 1)); // npos + 1 is 0
    klass->nameSpace = dot == path.npos ? "" : KeepText(path.substr(0, dot));
    registry.declared.push_back(klass);
    s_HasDeclared = true;
}

// Completes the queued classes in several passes over the whole batch, since each pass needs what
// the one before it has entered for other classes. A class declared twice or a nested one without
// its outer class ends the process.
void ResolveClasses()
{
    if (!s_HasDeclared)
        return;
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    std::vector<TrenoxClass*> declared;
    // The queue and the flag are cleared before the work starts: FindOrAddImage() below comes back
    // to this function through FindImage() and must find nothing left to do.
    declared.swap(registry.declared);
    s_HasDeclared = false;

    for (TrenoxClass* klass : declared)
    {
        klass->image = FindOrAddImage(klass->assembly ? klass->assembly : kScriptAssembly);
        klass->image->classes.push_back(klass);
        // The namespace of a nested class still holds the path of its outer class here, which
        // makes the key complete.
        std::string name = *klass->nameSpace ? std::string(klass->nameSpace) + "." + klass->name : klass->name;
        if (registry.classes[klass->image].emplace(std::move(name), klass).second)
            continue;
        fprintf(stderr, "Class %s is declared twice.\n", klass->FullName().c_str());
        abort();
    }
    // This needs a pass of its own, as an outer class may come later in the queue than its nested
    // ones.
    for (TrenoxClass* klass : declared)
    {
        if (!(klass->flags & kClassNestedPublic))
            continue;
        auto& classes = registry.classes[klass->image];
        auto outer = classes.find(klass->nameSpace);
        if (outer == classes.end())
            FailUndeclared(klass->nameSpace);
        klass->declaring = outer->second;
        // From now on FullName() gets the path from the declaring class instead.
        klass->nameSpace = "";
        outer->second->nested.push_back(klass);
    }
    for (TrenoxClass* klass : declared)
    {
        // Methods added after ResolveTypes() would be left without types, so this comes first.
        if (klass->declareMessages)
            klass->declareMessages(*klass);
        ResolveTypes(*klass);
    }
    // Layout follows parents and field types into other classes of the batch, so all types must be
    // resolved by now.
    for (TrenoxClass* klass : declared)
        LayOut(*klass);
}

// --- Images ---

TrenoxImage* FindImage(std::string_view name)
{
    ResolveClasses();
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    for (const auto& image : registry.images)
    {
        // Both names are compared without extension: "Game" and "Game.dll" find the same image.
        if (image->nameWithoutExtension == WithoutExtension(name))
            return image.get();
    }
    return nullptr;
}

TrenoxImage* FindOrAddImage(std::string_view name)
{
    if (TrenoxImage* image = FindImage(name))
        return image;
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    auto image = std::make_unique<TrenoxImage>();
    image->nameWithoutExtension = WithoutExtension(name);
    image->name = image->nameWithoutExtension + ".dll";
    image->assembly.image = image.get();
    // The vector may move its pointers when it grows, but the image stays in place, so the
    // returned pointer remains valid.
    return registry.images.emplace_back(std::move(image)).get();
}

std::vector<TrenoxImage*> GetImages()
{
    ResolveClasses();
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    std::vector<TrenoxImage*> images;
    for (const auto& image : registry.images)
        images.push_back(image.get());
    return images;
}

TrenoxImage* GetCoreLibrary()
{
    static TrenoxImage* const s_Image = FindOrAddImage("mscorlib.dll");
    return s_Image;
}

// --- Classes ---

TrenoxClass* FindClass(const TrenoxImage* image, std::string_view nameSpace, std::string_view name)
{
    std::string path(nameSpace);
    if (!path.empty())
        path += '.';
    TrenoxClass* found = FindClassByPath(image, path.append(name));
    // Nested classes share the dotted keys, so the namespace "A.Outer" and the name "Inner" would
    // find A.Outer/Inner. Such a match is refused here; FindClassByPath() returns it.
    return found && found->declaring ? nullptr : found;
}

TrenoxClass* FindClassByPath(const TrenoxImage* image, std::string_view path)
{
    ResolveClasses();
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    std::string key(path);
    std::replace(key.begin(), key.end(), '/', '.');
    // This adds an empty table for an image that has none, so even a lookup needs the lock.
    auto& classes = registry.classes[image];
    auto found = classes.find(key);
    return found == classes.end() ? nullptr : found->second;
}

// Makes the class at the first request and keeps it with the element's class, one slot for each
// rank. Returns null for rank 0 and for ranks beyond the slots.
TrenoxClass* GetArrayClass(TrenoxClass* element, uint32_t rank)
{
    if (rank == 0 || rank > std::size(element->arrays))
        return nullptr;
    std::atomic<TrenoxClass*>& slot = element->arrays[rank - 1];
    // Pairs with the release at the end: whoever sees the pointer without the lock also sees a
    // finished class.
    if (TrenoxClass* known = slot.load(std::memory_order_acquire))
        return known;

    std::lock_guard lock(GetRegistry().mutex);
    // Another thread may have made the class while this one waited for the lock. There must be
    // only one, since DerivesFrom() compares addresses.
    if (TrenoxClass* known = slot)
        return known;
    TrenoxClass& klass = *new TrenoxClass;
    // A comma for each rank after the first: rank 1 gives "[]", rank 3 gives "[,,]".
    klass.name = KeepText(element->name + ("[" + std::string(rank - 1, ',') + "]"));
    klass.nameSpace = element->nameSpace;
    klass.image = element->image;
    klass.parent = ClassOf<TrenoxArray>();
    klass.element = element;
    klass.rank = rank;
    klass.flags = kClassPublic | kClassSealed | kClassSerializable;
    klass.instanceSize = kArrayHeaderSize;
    klass.type.code = rank == 1 ? kElementVectorArray : kElementArray;
    ResolveTypes(klass);
    klass.state = TrenoxClass::kComplete;
    slot.store(&klass, std::memory_order_release);
    return &klass;
}

// Makes another class at each call, so the caller has to keep the result. List`1 must be declared
// for the core library, as the name, image and flags come from it.
TrenoxClass* MakeListClass(TrenoxClass* element, void (*construct)(TrenoxObject*))
{
    TrenoxClass& open = *FindClass(GetCoreLibrary(), "System.Collections.Generic", "List`1");
    TrenoxClass& klass = *new TrenoxClass;
    klass.name = open.name;
    klass.nameSpace = open.nameSpace;
    klass.image = open.image;
    klass.parent = ClassOf<TrenoxObject>();
    klass.element = element;
    klass.flags = open.flags;
    klass.isInflated = true;
    klass.hasReferences = true;
    // The layout is fixed here, and LayOut() won't touch a complete class: items takes bytes 16 to
    // 23, size 24 to 27 and version 28 to 31, which makes 32.
    klass.instanceSize = 32;
    klass.type.code = kElementGenericInstance;
    klass.construct = construct;
    klass.constructAtBirth = false;
    auto add = [&](const char* name, TrenoxClass* type, size_t offset) {
        klass.fields.push_back(new TrenoxField{name, &type->type, &klass, offset, kPrivate, nullptr, {}});
    };
    add("items", GetArrayClass(element, 1), 16);
    add("size", ClassOf<int>(), 24);
    add("version", ClassOf<int>(), 28);
    klass.byReferenceType.code = klass.type.code;
    klass.state = TrenoxClass::kComplete;
    return &klass;
}

// --- Members ---

TrenoxField* FindField(TrenoxClass* klass, std::string_view name)
{
    // Starts at the class itself, so its field hides one of the same name in an ancestor.
    for (; klass; klass = klass->parent)
    {
        for (TrenoxField* field : klass->fields)
        {
            if (field->name == name)
                return field;
        }
    }
    return nullptr;
}

// A negative parameterCount accepts any number of parameters. The class comes before its
// ancestors, and within a class the method listed first wins.
const TrenoxMethod* FindMethod(const TrenoxClass* klass, std::string_view name, int parameterCount)
{
    for (; klass; klass = klass->parent)
    {
        for (const TrenoxMethod* method : klass->methods)
        {
            if (method->name == name && (parameterCount < 0 || method->parameters.size() == size_t(parameterCount)))
                return method;
        }
    }
    return nullptr;
}

// Finds what runs when an object of the class gets a call of a method, by name and number of
// parameters, or null if there is nothing to run. Answers, null included, are remembered in a list
// of the class.
const TrenoxMethod* FindImplementation(TrenoxClass* klass, const TrenoxMethod* method)
{
    auto* first = klass->implementations.load(std::memory_order_acquire);
    // Entries are only added at the front and never changed or removed afterwards, so the list can
    // be walked without a lock.
    for (auto* entry = first; entry; entry = entry->next)
    {
        if (entry->method == method)
            return entry->implementation;
    }

    const TrenoxMethod* implementation = nullptr;
    if (klass->DerivesFrom(method->klass))
        implementation = FindMethod(klass, method->name, method->parameters.size());
    // The interface's own record calls the C++ function that the class overrides.
    for (const TrenoxClass* ancestor = klass; ancestor && !implementation; ancestor = ancestor->parent)
    {
        if (ancestor->baseInterface && ancestor->baseInterface->DerivesFrom(method->klass))
            implementation = method;
    }
    if (implementation && (implementation->flags & kAbstract))
        implementation = nullptr;

    auto* entry = new TrenoxClass::Implementation{method, implementation, first};
    // If another thread was faster, the failed exchange puts the new head into entry->next and the
    // loop tries again. Two threads may both add an entry for one method; the first match is
    // taken.
    while (!klass->implementations.compare_exchange_weak(entry->next, entry, std::memory_order_release))
    {
    }
    return implementation;
}

// Returns a copy that lives as long as the registry. Equal texts share one copy, and it stays in
// place when the set grows.
const char* KeepText(std::string_view text)
{
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    return registry.texts.emplace(text).first->c_str();
}

void FailUndeclared(const char* typeName)
{
    // ResolveClasses() passes the path of a class, which isn't a mangled name; what can't be
    // demangled is printed as it is. Nothing is freed, as the process ends here.
    const char* const readable = abi::__cxa_demangle(typeName, nullptr, nullptr, nullptr);
    const char* const name = readable ? readable : typeName;
    fprintf(stderr, "Scripts use %s, but no Class<%s> declares it. For elements, take List or Array.\n", name, name);
    abort();
}

} // namespace Scripting

bool TrenoxAttributes::Has(const TrenoxClass* attributeClass) const
{
    for (const Scripting::AttributeRecord& attribute : list)
    {
        // An attribute whose class derives from the given one counts too.
        if (attribute.type()->klass->DerivesFrom(attributeClass))
            return true;
    }
    return false;
}

// A class derives from itself. Interfaces are searched only on request and if the ancestor is one,
// at each level of parents, since a class lists just those it names itself.
bool TrenoxClass::DerivesFrom(const TrenoxClass* ancestor, bool checkInterfaces) const
{
    for (const TrenoxClass* klass = this; klass; klass = klass->parent)
    {
        if (klass == ancestor)
            return true;
        if (!checkInterfaces || !ancestor->IsInterface())
            continue;
        for (const TrenoxClass* interface : klass->interfaces)
        {
            if (interface->DerivesFrom(ancestor))
                return true;
        }
    }
    return false;
}

std::string TrenoxClass::FullName() const
{
    // A nested class reads "A.Outer+Inner", however deep it lies, as the declaring class builds
    // its own name the same way.
    if (declaring)
        return declaring->FullName() + "+" + name;
    return *nameSpace ? std::string(nameSpace) + "." + name : name;
}
