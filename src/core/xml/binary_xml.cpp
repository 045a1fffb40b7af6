/*
 * Turns a tree of tags into binary XML and back. Writer and reader both go through the tree depth
 * first: name, attributes, first text, then each child with the text behind it. Both keep a table
 * of names that grows as names first occur, so an object serves for one document only. Within the
 * reader any fault is a BadFormat, which ends the recursion at once and becomes false at the outer
 * function; the writer throws an Error instead.
 */
#include "core/xml/binary_xml.h"

#include <algorithm>
#include <limits>
#include <map>

namespace Common {
namespace {

constexpr size_t kMaxAttributes = 255;  // of version 1

// Keeps a small file from growing without measure: each use of a name is a copy.
constexpr size_t kMaxNameLength = 255;

class binary_writer {
public:
    std::string Write(const xml_tag& root) {
        out_ = "BXML\1\1";
        WriteElement(root, 1);
        return std::move(out_);
    }

private:
    void WriteElement(const xml_tag& tag, int depth) {
        CheckXmlTag(tag, depth);
        if (tag.Attributes.size() > kMaxAttributes)
            throw Error(Messages::InvalidUsage).With("tag", tag.Name);

        WriteName(tag.Name);
        out_ += static_cast<char>(tag.Attributes.size());
        for (const auto& [name, value] : tag.Attributes) {
            WriteName(name);
            WriteText(value);
        }
        // There is one text more than there are children, so this number gives both: "a<b/>c" has
        // two texts and one child.
        WriteNumber(tag.Text.size());
        WriteText(tag.Text[0]);
        for (size_t i = 0; i < tag.Children.size(); ++i) {
            WriteElement(*tag.Children[i], depth + 1);
            WriteText(tag.Text[i + 1]);
        }
    }

    void WriteName(const std::string& name) {
        if (name.size() > kMaxNameLength) throw Error(Messages::InvalidUsage).With("tag", name);
        // The size is taken before the name goes in, so new names get 0, 1, 2 and so on. A known
        // name keeps its number and is written without its bytes.
        const auto [known, is_new] = names_.try_emplace(name, names_.size());
        WriteNumber(known->second);
        if (is_new) WriteBytes(name);
    }

    void WriteText(const String& text) {
        std::string utf8;
        ConvertUtf16ToUtf8(utf8, text.c_str());
        WriteBytes(utf8);
    }

    void WriteBytes(const std::string& bytes) {
        WriteNumber(bytes.size());
        out_ += bytes;
    }

    void WriteNumber(size_t value) {
        if (value > std::numeric_limits<uint32_t>::max()) throw Error(Messages::InvalidUsage);
        // Bit 7 tells the reader that another byte follows: 300 becomes 0xAC 0x02, and 0 is a
        // single zero byte.
        for (; value > 0x7F; value >>= 7) out_ += static_cast<char>(value | 0x80);
        out_ += static_cast<char>(value);
    }

    std::string out_;
    std::map<std::string, size_t> names_;
};

struct BadFormat {};

class binary_reader {
public:
    explicit binary_reader(i_file& in) : in_(in) {}

    void Read(std::unique_ptr<xml_tag>& root) {
        version_ = ReadByte();
        if (version_ != 1 && version_ != 2) throw BadFormat();
        ReadByte();
        // The root is read as a list of one entry. Only version 2 can give null here, when the
        // number of the name is 0.
        uint32_t roots = 1;
        const std::string* name = ReadNextName(roots);
        if (!name) throw BadFormat();
        // The caller's pointer is set before the content is read, so after a failure it holds the
        // part that was read.
        root = std::make_unique<xml_tag>(*name);
        ReadElement(*root, 1);
    }

private:
    // Reads the rest of an element whose name was read last.
    void ReadElement(xml_tag& tag, int depth) {
        if (depth > kMaxXmlDepth) throw BadFormat();
        uint32_t attributes = version_ == 1 ? ReadByte() : 0;
        while (const std::string* name = ReadNextName(attributes)) {
            // If a name occurs twice, its first value stays. The second is still read, which keeps
            // the reader in step with the file.
            tag.Attributes.try_emplace(*name, ReadText(false));
            if (tag.Attributes.size() > kMaxXmlAttributes) throw BadFormat();
        }

        uint32_t children = version_ == 1 ? ReadNumber() : 1;
        if (children-- == 0) throw BadFormat();
        // The last text is the one behind the last child so far, which relies on AddChild to
        // append an entry for it.
        tag.Text.back() = ReadText(true);
        while (const std::string* name = ReadNextName(children)) {
            ReadElement(tag.AddChild(std::make_unique<xml_tag>(*name)), depth + 1);
            tag.Text.back() = ReadText(true);
        }
    }

    // The name that the next entry of a list begins with; null at the end of the list. Only
    // version 1 counts the entries.
    const std::string* ReadNextName(uint32_t& left) {
        if (version_ == 1 && left-- == 0) return nullptr;
        const uint32_t number = ReadNumber();
        if (version_ == 2 && number == 0) return nullptr;
        // A number not met before defines a name, whose bytes follow; the numbers need not come in
        // order.
        const auto [known, is_new] = names_.try_emplace(number);
        if (is_new) known->second = ReadBytes(ReadNumber());
        if (known->second.size() > kMaxNameLength) throw BadFormat();
        return &known->second;
    }

    String ReadText(bool may_be_data) {
        uint32_t length = ReadNumber();
        // In version 2 a length of 6 means three bytes of text and 7 three bytes of data. Data is
        // read past and leaves the text empty.
        const bool is_data = version_ == 2 && length % 2;
        if (is_data && !may_be_data) throw BadFormat();
        if (version_ == 2) length /= 2;

        const std::string bytes = ReadBytes(length);
        String text;
        if (!is_data && !ConvertUtf8ToUtf16(text, bytes.data(), bytes.size())) throw BadFormat();
        return text;
    }

    uint32_t ReadNumber() {
        uint64_t number = 0;
        // Five groups hold 35 bits, so the sum needs 64 bits to show an overflow. A fifth byte
        // that takes it beyond 32 bits, or announces a sixth, ends in BadFormat.
        for (int shift = 0; shift < 35; shift += 7) {
            const uint8_t byte = ReadByte();
            number |= uint64_t{byte & 0x7Fu} << shift;
            if (byte <= 0x7F && number <= std::numeric_limits<uint32_t>::max()) return number;
        }
        throw BadFormat();
    }

    // Takes only the memory that the file fills.
    std::string ReadBytes(uint32_t length) {
        std::string bytes;
        while (bytes.size() < length) {
            if (next_ == block_.size()) ReadBlock();
            const size_t size = std::min(length - bytes.size(), block_.size() - next_);
            bytes.append(block_, next_, size);
            next_ += size;
        }
        return bytes;
    }

    uint8_t ReadByte() {
        if (next_ == block_.size()) ReadBlock();
        return block_[next_++];
    }

    // Returns only with at least one byte in the block, on which ReadByte and the loop in
    // ReadBytes depend. An error that the file already has is not replaced by EndOfFile.
    void ReadBlock() {
        constexpr size_t kBlockSize = 32768;
        size_t count = 0;
        block_.resize(kBlockSize);
        in_.Read(block_.data(), kBlockSize, count);
        block_.resize(count);
        next_ = 0;
        if (count > 0) return;
        if (in_.IsOk()) in_.SetError(Error(Messages::EndOfFile));
        throw BadFormat();
    }

    i_file& in_;
    std::string block_;
    size_t next_ = 0;
    int version_ = 0;
    std::map<uint32_t, std::string> names_;
};

}  // namespace

std::string FormatBinaryXml(const xml_tag& root) { return binary_writer().Write(root); }

bool ReadBinaryXml(std::unique_ptr<xml_tag>& root, i_file& in) {
    try {
        // The reader fetches whole blocks, so the file may afterwards stand well behind the root
        // element. What follows that element is not examined.
        binary_reader(in).Read(root);
        return true;
    } catch (const BadFormat&) {
        return false;
    }
}

}  // namespace Common
