/*
 * Damages stored objects by their fields instead of their bytes, so that the files stay
 * well-formed and the damage reaches the code behind the parser. Each function first lists the
 * possible changes and then lets ReadEachWay choose among them by number. A change is made in
 * place, the caller's function reads the objects, and the change is undone, so only one is in
 * effect at a time. The lists hold pointers into the objects, which therefore must not be resized
 * meanwhile.
 */
#include "Tests/Damage/DamagedNumbers.h"

#include "Tests/Support/DamagedData.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

using namespace GameData;

/// References aside.
static void FindNumbers(Field& field, std::vector<Field*>& found)
{
    if (field.kind == Field::Kind::Number)
        found.push_back(&field);
    else if (field.kind != Field::Kind::ByteArray && !field.type.starts_with("PPtr<"))
        for (Field& part : field.kind == Field::Kind::Array ? field.elements : field.children)
            FindNumbers(part, found);
}

void ReadEachWay(size_t count, const std::function<void(uint32_t way)>& read, uint32_t usualCount)
{
    std::vector<std::string> examples;
    // Each number becomes an example of four bytes, so the choice of cases is left to ReadDamaged.
    for (uint32_t i = 0; i < count; ++i)
        examples.emplace_back(reinterpret_cast<const char*>(&i), sizeof(i));
    ReadDamaged(
        examples,
        [&](std::span<const uint8_t> bytes)
        {
            // Damaged bytes may be fewer or more than four: missing ones stay zero, and the
            // remainder brings any number below the count. With 10 ways, 255 means way 5.
            uint32_t way = 0;
            memcpy(&way, bytes.data(), std::min(bytes.size(), sizeof(way)));
            read(way % uint32_t(count));
        },
        usualCount);
}

void ReadDamagedNumbers(std::span<StoredObject> objects, const std::function<void()>& read, uint32_t usualCount)
{
    // Both lists need the same length, because one way encodes the field and the value: with six
    // values, way 13 is the second value of the third number.
    constexpr float kFloats[] = {INFINITY, NAN, 1e30F, -1e15F, 0, 1};
    constexpr int32_t kIntegers[] = {INT32_MAX, INT32_MIN, -1, 0, 4, 77};
    std::vector<Field*> numbers;
    for (StoredObject& object : objects)
        for (Field& field : object.fields)
            FindNumbers(field, numbers);
    ReadEachWay(
        numbers.size() * std::size(kFloats),
        [&](uint32_t way)
        {
            Field& number = *numbers[way / std::size(kFloats)];
            // The bits are kept and not a converted value, so that the number is restored exactly,
            // whatever its type.
            const uint64_t sound = number.bits;
            if (number.type == "float")
                number = kFloats[way % std::size(kFloats)];
            else
                number = kIntegers[way % std::size(kIntegers)];
            read();
            number.bits = sound;
        },
        usualCount);
}

namespace
{
// One change of a layout that can be made and undone. Just one of the three pointers is set and
// tells which kind it is.
struct LayoutChange
{
    // Calling it twice restores everything, since each branch swaps. For a field, an empty name in
    // `missing` means that it is in its place now. Erasing keeps the vector's capacity, so
    // inserting it again doesn't move the others, and the pointers of other changes stay valid.
    void Exchange()
    {
        if (version)
            std::swap(*version, older);
        else if (type)
            type->swap(otherType);
        else if (missing.name.empty())
        {
            missing = std::move((*fields)[place]);
            fields->erase(fields->begin() + ptrdiff_t(place));
        }
        else
            fields->insert(fields->begin() + ptrdiff_t(place), std::exchange(missing, {}));
    }

    // Either a version that becomes older,
    uint16_t* version = nullptr;
    uint16_t older = 0;
    // a type that has another name,
    std::string* type = nullptr;
    std::string otherType = {};
    // or a field that goes.
    std::vector<Field>* fields = nullptr;
    size_t place = 0;
    Field missing = {};
};

void AddOlderVersions(uint16_t& version, std::vector<LayoutChange>& changes)
{
    // Version 4 gives 1, 2 and 3; version 1 gives nothing.
    for (uint16_t older = 1; older < version; ++older)
        changes.push_back({.version = &version, .older = older});
}

void FindChanges(std::vector<Field>& fields, bool areOfElements, std::vector<LayoutChange>& changes)
{
    for (size_t i = 0; i < fields.size(); ++i)
    {
        Field& field = fields[i];
        AddOlderVersions(field.version, changes);
        changes.push_back({.type = &field.type, .otherType = field.type == "int" ? "float" : "int"});
        if (!areOfElements) // all elements would have to change
            changes.push_back({.fields = &fields, .place = i});
        // Once below something that isn't a plain struct, this stays true for all that lies
        // deeper.
        FindChanges(field.children, areOfElements || field.kind != Field::Kind::Struct, changes);
    }
}
} // namespace

void ReadOtherLayouts(std::span<StoredObject> objects, const std::function<void()>& read, uint32_t usualCount)
{
    std::vector<LayoutChange> changes;
    for (StoredObject& object : objects)
    {
        AddOlderVersions(object.version, changes);
        FindChanges(object.fields, false, changes);
    }
    // The list is complete by now. It must not grow later, as the ways are its indices.
    ReadEachWay(
        changes.size(),
        [&](uint32_t way)
        {
            LayoutChange& change = changes[way];
            change.Exchange();
            read();
            change.Exchange();
        },
        usualCount);
}
