#pragma once

namespace Por {

// Is offered items one by one. Process gives true to end the walk. ForEach of por/for_each.h makes
// one of a lambda.
template <class Item>
class ItemProcessor {
public:
    virtual ~ItemProcessor() = default;
    virtual bool Process(Item& item) = 0;
};

}  // namespace Por
