/*
 * Binds six script calls for one list member of a module: add, remove by index, remove by object,
 * set, get and count. The call names are put together from the module's class name, a verb and the
 * two strings of the row. Calls that write go through ChangeParticleSystem, except for removal by
 * index, which prepares and marks the change itself. Calls that read go straight to the list.
 */
#pragma once

#include "Modules/ParticleSystem/ParticleSettings.h"

/// A row for a list of objects that scripts may leave holes in: "AddPlane", "RemovePlane", "RemovePlaneObject",
/// "SetPlane", "GetPlane" and "get_planeCount".
template <auto kList>
struct ReferenceList : Stored<kList>
{
    template <class Module>
    void BindCalls(const ParticleModuleCalls<Module>& calls) const;

    // Stands between the verb and the ending: "Plane" with "Remove" and "Object" gives
    // "RemovePlaneObject".
    const char* singular;
    const char* countProperty;
};

template <auto kList>
template <class Module>
void ReferenceList<kList>::BindCalls(const ParticleModuleCalls<Module>& calls) const
{
    using List = std::remove_reference_t<decltype(std::declval<Module&>().*kList)>;
    using Reference = typename std::remove_reference_t<decltype(std::declval<List&>()[0])>;
    // Static, so that the callbacks below can use it without a capture. They get the list anew
    // from the module on each call.
    static constexpr auto GetList = [](const LiveParticleModuleStruct& self) -> List&
    { return GetModule<Module>(*self).*kList; };
    static constexpr auto kChange = [](const LiveParticleModuleStruct& self, auto change)
    { ChangeParticleSystem(*self, [&] { change(GetList(self)); }); };
    const core::string module = calls.GetClassName();
    const auto getName = [&](const char* verb, const char* ending)
    { return module + "::" + verb + singular + ending + "_Injected"; };

    BindInternalCall(getName("Add", "").c_str(), [](const LiveParticleModuleStruct& self, Reference object)
                     { kChange(self, [&](List& list) { list.push_back(object); }); });
    BindInternalCall(getName("Remove", "").c_str(),
                     [](const LiveParticleModuleStruct& self, int32_t index)
                     {
                         // Done by hand instead of with kChange, so that an index out of range
                         // returns before the system is marked as modified. The cast lets one
                         // comparison refuse negative indices as well: -1 becomes 4294967295.
                         self->PrepareChange();
                         List& list = GetList(self);
                         if (uint32_t(index) >= list.size())
                             return;
                         list.erase(list.begin() + index);
                         self->MarkScriptModified();
                     });
    BindInternalCall(getName("Remove", "Object").c_str(),
                     [](const LiveParticleModuleStruct& self, Reference object)
                     {
                         kChange(self,
                                 [&](List& list)
                                 {
                                     // Entries are compared by instance ID, and each one that
                                     // matches goes, not just the first.
                                     const auto isIt = [&](const Reference& entry)
                                     { return entry.GetInstanceID() == object.GetInstanceID(); };
                                     erase_if(list, isIt);
                                 });
                     });
    BindInternalCall(
        getName("Set", "").c_str(),
        [](const LiveParticleModuleStruct& self, int32_t index, Reference object, ScriptingExceptionPtr* exception)
        {
            constexpr int32_t kMostEntries = 1 << 20; // no index may fill the memory
            // A negative index counts as 0. An index of 1048576 or more raises the exception and
            // returns before any change begins, so the list keeps its size.
            const auto place = size_t(std::max(index, 0));
            if (index >= kMostEntries)
            {
                *exception =
                    CreateIndexOutOfRangeException("index (%d) is out of bounds (0-%d)", index, kMostEntries - 1);
                return;
            }
            kChange(self,
                    [&](List& list)
                    {
                        // Setting beyond the end makes the list longer: index 5 in a list of 2
                        // entries grows it to 6, and then entry 5 is written.
                        if (list.size() <= place)
                            list.resize(place + 1);
                        list[place] = object;
                    });
        });
    BindInternalCall(getName("Get", "").c_str(),
                     [](const LiveParticleModuleStruct& self, int32_t index)
                     {
                         // An index out of range, negative ones included, gives an empty reference
                         // and no exception.
                         const List& list = GetList(self);
                         return uint32_t(index) < list.size() ? list[size_t(index)] : Reference();
                     });
    // Holes count too, as this is the plain size of the list.
    BindInternalCall((module + "::get_" + countProperty + "_Injected").c_str(),
                     [](const LiveParticleModuleStruct& self) { return int32_t(GetList(self).size()); });
}
