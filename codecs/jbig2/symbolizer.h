// Decides for every component of a page which symbol codes it and how.
#pragma once

#include <cstdint>
#include <span>

#include "codecs/jbig2/componentgroup.h"
#include "codecs/jbig2/symbolinstance.h"

namespace jbig2 {

// Fills a dictionary and lists where its symbols are drawn. Use one object for one page: call Classify or
// Match once, then code the dictionary and the instances.
//
// Lossless: every instance shows its component exactly, through refinement where the symbol differs.
// Lossy: alike components share a symbol.
class JB2_Symbolizer {
public:
    struct Options {
        bool lossless = true;
        std::uint32_t quality = 0;    // 0 to 10, for lossy coding only
        std::uint32_t noiseLimit = 0; // pages with some multiple of it in tiny components are noisy
    };

    JB2_Symbolizer(JB2_Symbol_Dictionary& dictionary, Options options)
        : m_dictionary(dictionary), m_host(dictionary.Segment().Host()), m_options(options),
          m_instances(m_host.memory), m_models(m_host.memory) {}

    // By classes of components that look alike. The dictionary refines symbols of another one.
    [[nodiscard]] std::int32_t Classify(std::span<JB2_Component> components);
    // Each component against the symbols so far.
    [[nodiscard]] std::int32_t Match(std::span<JB2_Component> components);

    // Sorted by y, then x.
    std::span<const JB2_Symbol_Instance> Instances() const { return m_instances; }
    // Some components have no instance, or an instance asks for a look at what's left.
    bool Needs_Residue() const { return m_needsResidue; }

private:
    bool Is_Noisy(std::span<const JB2_Component> components) const;
    std::int32_t Encode_Groups(std::span<JB2_Component> components);
    std::int32_t Encode_Group(JB2_Component_Group& group);
    std::int32_t Encode_Class(const JB2_Component_Class& group);
    // How a component is coded for which there is a symbol of another one already.
    enum class Coding {
        Copy,    // by that symbol
        Refined, // by that symbol, with the differences in the text region
        Derived  // by a symbol of its own, refined from that one: others will be coded from it
    };
    std::int32_t Add_Class_Member(JB2_Component& component, JB2_Symbol* symbol, Coding coding);
    std::int32_t Match_Component(JB2_Component_Match& match, JB2_Component& component);
    void Add_Instance(JB2_Component& component, bool refined);
    void Sort_Instances();

    JB2_Symbol_Dictionary& m_dictionary;
    JB2_Host& m_host;
    Options m_options;
    JB2_Vector<JB2_Symbol_Instance> m_instances;
    JB2_Vector<JB2_Component*> m_models; // what the symbols were made from, in their order; for Match only
    bool m_noisy = false;
    bool m_needsResidue = false;
};

} // namespace jbig2
