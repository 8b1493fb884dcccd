"""Shows the engine's strings, arrays, maps and references in gdb as what they mean, and the road to a breakpoint.

    gdb -x tools/gdb.py --args build/dev/Marble.app/Contents/MacOS/Marble -logfile -
"""
import collections
import pathlib

import gdb
import gdb.FrameDecorator
import gdb.printing
import gdb.types

# By these the collector of the scripts stops their threads.
gdb.execute("handle SIGPWR SIGXCPU nostop noprint pass", to_string=True)
gdb.execute("set print thread-events off")
gdb.execute("set breakpoint pending on")  # the engine is a library, which the game's launcher loads
gdb.execute("set language c++")  # also where the system's libraries wait, which are in C
gdb.execute("set print object on")  # what an Object* really is
gdb.execute("set print static-members off")
gdb.execute(f"directory {pathlib.Path(__file__).resolve().parents[1]}", to_string=True)


def text(address, size):
    return address.cast(gdb.lookup_type("char").pointer()).string("utf-8", "replace", int(size))


class String:
    CAPACITY, INLINE = 24, 1

    def __init__(self, value):
        self.value = value

    def to_string(self):
        inline = self.value["m_Inline"]
        if int(inline["kind"]) == self.INLINE:
            return text(inline["characters"].address, self.CAPACITY - int(inline["unused"]))
        return text(self.value["m_Heap"]["data"], self.value["m_Heap"]["size"])

    def display_hint(self):
        return "string"


class StringRef(String):
    def to_string(self):
        return text(self.value["m_Data"], self.value["m_Size"])


class Array:
    def __init__(self, value):
        self.value = value

    def to_string(self):
        return f"{int(self.value['m_Size'])} elements"

    def elements(self):
        return self.value["m_Data"].cast(self.value.type.strip_typedefs().template_argument(0).pointer())

    def children(self):
        for i in range(int(self.value["m_Size"])):
            yield f"[{i}]", self.elements()[i]

    def display_hint(self):
        return "array"


class Map:
    FREE = 0xFE  # and above: see HashTable.h

    def __init__(self, value):
        self.table = value
        while self.table.type.strip_typedefs().name.split("<")[0] != "core::hash_table":
            self.table = self.table[self.table.type.strip_typedefs().fields()[0]]

    def types(self):
        table = self.table.type.strip_typedefs()
        return table.template_argument(0), table.template_argument(1)

    def to_string(self):
        return f"{int(self.table['m_Count'])} entries"

    def children(self):
        """A tag for each place; the entries lie before them, the first one next to the tags."""
        key, value = self.types()
        entry = gdb.lookup_type(f"core::hash_entry<{key}, {value}{' ' if str(value).endswith('>') else ''}>")
        tags = self.table["m_Tags"]
        entries = tags.cast(entry.pointer())
        for place in range(int(self.table["m_Mask"]) + 1 if int(self.table["m_Count"]) else 0):
            if int(tags[place]) < self.FREE:
                found = (entries - 1 - place).dereference()
                yield f"[{place}]", found["first"]
                if value.code != gdb.TYPE_CODE_VOID:
                    yield f"[{place}].value", found["second"]

    def display_hint(self):
        return "array" if self.types()[1].code == gdb.TYPE_CODE_VOID else "map"


def get_pages():
    """Of all objects: see ObjectTable.h."""
    registry = gdb.parse_and_eval("'Runtime/BaseClasses/Object.cpp'::s_Registry")
    if not registry:  # the engine hasn't started
        return [(None, 0)] * 4
    rows = registry["byID"]["m_Pages"]
    page = gdb.lookup_type("ObjectTable::Page").pointer()
    return [(rows[row]["m_Data"].cast(page.pointer()), int(rows[row]["m_Size"])) for row in range(4)]


def find_object(instance_id):
    page, place = divmod((instance_id if instance_id >= 0 else ~instance_id) >> 1, 64)
    pages, count = get_pages()[instance_id % 2 * 2 + (instance_id < 0)]
    found = pages[page]["objects"][place] if page < count and pages[page] else None
    return found.cast(found.dynamic_type) if found else None


def get_name(found):
    """That of a component is its game object's. None: there is none."""
    kind = found.type.target()
    if gdb.types.has_field(kind, "m_ParsedForm"):  # a shader
        return String(found["m_ParsedForm"]["m_Name"]).to_string()
    if gdb.types.has_field(kind, "m_GameObject"):
        found = found["m_GameObject"]["m_Object"]
    elif not gdb.types.has_field(kind, "m_Name"):
        return None
    return found["m_Name"]["m_Text"].string() if found else None


def get_class(found):
    """That of a script is its own."""
    script = find_object(int(found["m_Host"]["m_ScriptID"])) if found.type.target().name == "MonoBehaviour" else None
    return String(script["m_ClassName"]).to_string() if script else found.type.target().name


def describe(found):
    return f"{get_class(found)} \"{get_name(found) or ''}\""


class Reference:
    def __init__(self, value):
        self.value = value

    def to_string(self):
        instance_id = int(self.value["m_InstanceID"])
        found = find_object(instance_id)
        return f"instance ID {instance_id}" + (f": {describe(found)}" if found else "")


class Link(Reference):
    def to_string(self):
        found = self.value["m_Object"]
        return f"{int(found):#x}" + (f": {describe(found.cast(found.dynamic_type))}" if found else "")


printers = gdb.printing.RegexpCollectionPrettyPrinter("engine")
printers.add_printer("string", "^core::string$", String)
printers.add_printer("string_ref", "^core::string_ref$", StringRef)
printers.add_printer("dynamic_array", "^dynamic_array<.*>$", Array)
printers.add_printer("hash_map", "^core::hash_(map|set)<.*>$", Map)
printers.add_printer("PPtr", "^PPtr<.*>$", Reference)
printers.add_printer("ObjectLink", "^ObjectLink<.*>$", Link)
gdb.printing.register_pretty_printer(None, printers, replace=True)


class Objects(gdb.Command):
    """Lists the objects of that name by their instance IDs, and the components of game objects. Without a name, it tells
    how many objects each class has."""

    def __init__(self):
        super().__init__("objects", gdb.COMMAND_DATA)

    def invoke(self, name, from_tty):
        counts = collections.Counter()
        for pages, count in get_pages():
            for page in (pages[i] for i in range(count) if pages[i]):
                for found in (page["objects"][i] for i in range(64) if page["objects"][i]):
                    found = found.cast(found.dynamic_type)
                    counts[get_class(found)] += 1
                    if name and not gdb.types.has_field(found.type.target(), "m_GameObject") and get_name(found) == name:
                        self.show(found)
        for kind, count in counts.most_common() if not name else ():
            print(f"{count:8}  {kind}")

    def show(self, found):
        print(f"{int(found['m_InstanceID']):8}  {get_class(found)}")
        if gdb.types.has_field(found.type.target(), "m_Components"):
            for _, entry in Array(found["m_Components"]).children():
                component = entry["component"].cast(gdb.lookup_type("Component").pointer())
                component = component.cast(component.dynamic_type)
                print(f"{int(component['m_InstanceID']):8}    {get_class(component)}")


Objects()


class ObjectByID(gdb.Function):
    """The object with that instance ID: p *$object(360)"""

    def __init__(self):
        super().__init__("object")

    def invoke(self, instance_id):
        return find_object(int(instance_id)) or gdb.Value(0)


ObjectByID()


class Draws(gdb.Command):
    """Goes on for a frame, and lists what render loops draw in it, for each camera: the shader and its pass, the
    material, and the objects that are drawn at once."""

    def __init__(self):
        super().__init__("draws", gdb.COMMAND_RUNNING)

    def invoke(self, argument, from_tty):
        self.go_on_until_next_frame()
        self.passes = {}  # of each thread: the present one, and the next
        stops = [
            Watch(self.on_camera, function="Camera::Render", qualified=True),
            Watch(self.on_pass, function="BatchRenderer::ApplyPass"),
            Watch(self.on_draw, function="BatchRenderer::Flush"),  # the first thing that ApplyPass does
        ]
        self.go_on_until_next_frame()
        for stop in stops:
            stop.delete()

    def go_on_until_next_frame(self):
        gdb.Breakpoint("StartProfilerFrame", internal=True, temporary=True).silent = True
        gdb.execute("continue")

    def on_camera(self):
        print(describe(gdb.parse_and_eval("this")))

    def on_pass(self):
        thread = gdb.selected_thread().num
        self.passes[thread] = self.passes.get(thread, (0, 0))[0], int(gdb.parse_and_eval("pass.passIndex"))

    def get_node(self, queue, index):
        """As RenderNodeQueue::GetNode: shadow maps share the nodes of what the camera sees."""
        shared = 1 << 31  # RenderNodeQueue::kSharedNode
        nodes = queue["m_Shared"]["m_Nodes"] if index & shared else queue["m_Nodes"]
        return Array(nodes).elements()[index & ~shared]

    def on_draw(self):
        present, following = self.passes.get(gdb.selected_thread().num, (0, 0))
        self.passes[gdb.selected_thread().num] = following, following
        batches = gdb.parse_and_eval("*this")
        names = collections.Counter()
        for _, item in Array(batches["m_Pending"]).children():
            renderer = find_object(int(self.get_node(batches["m_Nodes"], int(item["node"]))["rendererID"]))
            names[get_name(renderer) if renderer else "no component"] += 1
        if names:
            material = find_object(int(batches["m_Material"]["ownerInstanceID"]))
            objects = ", ".join(name if count == 1 else f"{name} ({count})" for name, count in names.items())
            print(f"  {get_name(batches['m_Shader'])}, pass {present}, {material and get_name(material)}: {objects}")


class Watch(gdb.Breakpoint):
    """Calls a function each time, and goes on."""

    def __init__(self, call, **place):
        super().__init__(internal=True, **place)
        self.call = call

    def stop(self):
        self.call()
        return False


Draws()


class Step(gdb.FrameDecorator.FrameDecorator):
    def function(self):
        return self.inferior_frame().name()


class Road:
    """Leaves out of a backtrace whatever only carries a call on, but for the last step. "bt -no-filters" shows all."""

    CARRIERS = (
        "/usr/include/c++/",
        "Runtime/Export/InternalCalls.h",
        "Runtime/Jobs/",
        "Host/RunLoop.cpp",
        "Host/ScriptingRuntime/",
    )

    def __init__(self):
        self.name, self.priority, self.enabled = "road", 100, True
        gdb.frame_filters[self.name] = self

    def filter(self, frames):
        return (Step(frame) for frame in frames if self.is_step(frame))

    def is_step(self, frame):
        return frame.inferior_frame().level() == 0 or not (frame.filename() or "").startswith(self.CARRIERS)


Road()


class Frames(gdb.Command):
    """Before "run": the log tells of frames that take more than so many milliseconds, and what they do."""

    def __init__(self):
        super().__init__("frames", gdb.COMMAND_RUNNING)

    def invoke(self, milliseconds, from_tty):
        game = pathlib.Path(gdb.current_progspace().filename)  # build/dev/Marble.app/Contents/MacOS/Marble
        library = game.parents[3] / "bin/FrameTimes.dylib"
        if not library.exists():
            raise gdb.GdbError("Build the target FrameTimes first")
        first_frame = gdb.Breakpoint("StartProfilerFrame", internal=True, temporary=True)
        first_frame.silent = True
        first_frame.commands = f"""
            set $library = ((void*(*)(const char*, int))dlopen)("{library}", 2)
            set $tell = ((void*(*)(void*, const char*))dlsym)($library, "TellLongFrames")
            call ((void(*)(void*, double))$tell)(&GetPluginInterfaceTable(), {float(milliseconds or 30)})
            continue"""


Frames()
