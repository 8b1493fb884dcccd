#pragma once

#include <cstdint>
#include <memory>

/// How a block of an archive is stored. The numbers are those of the format.
enum ArchiveCompression : uint32_t
{
    kArchiveStored = 0,
    kArchiveLZMA = 1,
    kArchiveLZ4 = 2,
    kArchiveLZ4Variant = 3, ///< decoded like LZ4; the player never writes it
    kArchiveCompressionMask = 0x3F,
};

/// Decodes the blocks of one kind. One object serves all threads; a stream belongs to one.
class ArchiveDecompressor
{
public:
    /// A block that is decoded piece by piece.
    class Stream
    {
    public:
        virtual ~Stream() = default;

        /// Takes what it can of the input, and fills what it can of the output. The sizes tell how much is there, and
        /// then how much was used. `final`: the block ends with this input, and with this output.
        virtual bool Decompress(const uint8_t* source, size_t& sourceSize, uint8_t* destination,
                                size_t& destinationSize, bool final) = 0;
    };

    virtual ~ArchiveDecompressor() = default;

    virtual ArchiveCompression GetKind() const = 0;
    /// Decodes a whole block. `destinationSize` is the room, and then the size of the result.
    virtual bool Decompress(const uint8_t* source, size_t sourceSize, uint8_t* destination,
                            size_t& destinationSize) const = 0;
    /// Makes a stream for a block that has this size once it is decoded. Returns null when blocks of this kind are
    /// always decoded whole.
    virtual std::unique_ptr<Stream> CreateStream(uint32_t uncompressedSize) const { return nullptr; }
};

/// Makes one for any kind but kArchiveStored. Returns null, with a line in the log, when the player cannot decode it.
std::unique_ptr<ArchiveDecompressor> CreateArchiveDecompressor(uint32_t kind);
